/*
 * Fetches the node catalogue from a local service and picks the nearest node from a table of
 * latencies. The catalogue tests share one service, started with a signed-in member before each
 * test and closed after it. They change its state or set a fault on a route, then call the real
 * function. The picker needs no service: it gets its nodes and latencies as plain values.
 */
import { joinAsMember } from '@/tests/fixtures/signed-in-member';
import type { LocalService } from '@/tools/service';
import { NODES_ROUTE } from '@/tools/service/nodes';
import { tokenManager } from '@/utils/credentials/token-manager';
import { getMemberNodeCatalogue, pickLowestRttMemberNodeId } from '.';

describe('the catalogue', () => {
  let service: LocalService;
  beforeEach(async () => {
    jest.spyOn(console, 'log').mockImplementation();
    service = await joinAsMember();
  });
  afterEach(() => service.close());

  it('comes even when the ticket version is one that the app cannot use', async () => {
    // The service names version 9, yet the request for the nodes carries 3 and the list still
    // arrives whole.
    service.state.tickets.config.connectTicketVersion = 9;
    const { nodes } = await getMemberNodeCatalogue();
    expect(nodes).toEqual(service.state.nodes.list);
    expect(service.requests(NODES_ROUTE)[0]?.header('x-member-ticket-version')).toBe('3');
  });

  it('leaves out rows without a usable id, and wrong fields of others', async () => {
    // Only the first row stays: '8' is a string, 0 is no usable id and null is no row. It loses
    // displayName, as 5 is no text, but keeps its region.
    const nodes = [{ nodeId: 7, displayName: 5, region: 'X' }, { nodeId: '8' }, { nodeId: 0 }, null];
    service.faults.set(NODES_ROUTE, { body: { code: 0, data: { nodes } } });
    expect((await getMemberNodeCatalogue()).nodes).toEqual([{ nodeId: 7, region: 'X' }]);
  });

  it.each([
    [NODES_ROUTE, { refuse: 'NO_ENTITLEMENT' }, 'CATALOGUE_NODES', 'NO_ENTITLEMENT', 403],
    [NODES_ROUTE, { status: 404, body: 'lost' }, 'CATALOGUE_NODES', 'MEMBER_NODES_FAILED', 404],
    ['/api/v1/member/ticket-config', { body: { code: 0 } }, 'CATALOGUE_TICKET_CONFIG', 'TICKET_CONFIG_FAILED', 200],
  ])('%s answering %j fails as %s, %s', async (where, fault, stage, errorCode, httpStatus) => {
    service.faults.set(where, fault);
    await expect(getMemberNodeCatalogue()).rejects.toMatchObject({ stage, errorCode, httpStatus });
  });

  it('needs a signed-in member', async () => {
    await tokenManager.clearMemberToken();
    // Unlike the failed requests above, this error names no stage.
    const error = { name: 'MemberConnectError', errorCode: 'MEMBER_NOT_LOGGED_IN', httpStatus: 401, stage: undefined };
    await expect(getMemberNodeCatalogue()).rejects.toMatchObject(error);
  });
});

describe('the nearest node', () => {
  const reading = (latency: number | null) => ({ latency });
  // Node 4 would win with 1 ms if its maintenance state did not count. Nodes 2 and 3 tie at 20,
  // and the strict comparison keeps the earlier one. Both -1 and null mean unmeasured, as does the
  // missing entry of node 7.
  const latencies = { 1: reading(80), 2: reading(20), 3: reading(20), 4: reading(1), 5: reading(-1), 6: reading(null) };

  it.each([
    ['the first of equals', [{ nodeId: 1 }, { nodeId: 2, health: 'healthy' }, { nodeId: 3 }], 2],
    ['never one in another state', [{ nodeId: 4, health: 'maintenance' }, { nodeId: 1 }], 1],
    ['never one that was not measured', [{ nodeId: 5 }, { nodeId: 6 }, { nodeId: 7 }], null],
  ])('is %s', (_, nodes, expected) => {
    expect(pickLowestRttMemberNodeId(nodes, latencies)).toBe(expected);
  });
});
