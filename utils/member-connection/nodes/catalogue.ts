import { asText } from '@/utils/common/check';
import { getMemberNodes, getMemberTicketConfig, resolveMemberNodesVersion } from '@/utils/member-api';
import { callAsMember, dataOf, readMemberNodes, refusalOf, type MemberNodeCatalogue } from '@/utils/member-connection/connect';

/** The nodes that the member may use, without a ticket for any of them. */
export async function getMemberNodeCatalogue(): Promise<MemberNodeCatalogue> {
  const configReply = await callAsMember(getMemberTicketConfig);
  const config = dataOf(configReply);
  if (!config) throw refusalOf(configReply, 'TICKET_CONFIG_FAILED', 'CATALOGUE_TICKET_CONFIG');

  const endpoint = asText(config['nodesEndpoint']);
  const version = resolveMemberNodesVersion(config);
  const nodesReply = await callAsMember((token) => getMemberNodes(token, endpoint, version));
  const catalogue = dataOf(nodesReply);
  if (!catalogue) throw refusalOf(nodesReply, 'MEMBER_NODES_FAILED', 'CATALOGUE_NODES');
  return readMemberNodes(catalogue);
}
