import { compactRelayConfig } from './relay';

const plainRelay = {
  cdnPort: 443,
  sk6WsPort: 80,
  sk6WsPath: '/',
  relayOnly: false,
  originHidden: false,
  allowDirect: true,
  suppressDirectSk6: false,
  hasSk6Ws: false,
};

test.each([
  ['nothing', {}, {}],
  ['a top-level port', { wsPort: 8080 }, { sk6WsPort: 8080, hasSk6Ws: true }],
  ['an unusable port', { cdnRelay: { wsPort: 'x' }, wsPort: 8080 }, { hasSk6Ws: true }],
  [
    'a relay',
    { cdnRelay: { domain: ' r.example ', wsToken: ' t ' } },
    { cdnDomain: 'r.example', wsToken: 't', hasSk6Ws: true },
  ],
  ['a bad relay before a good one', { cdnRelay: { domain: 'localhost', wsToken: 't' }, cdnDomain: 'r.example' }, {}],
  [
    'a relay switched off',
    { cdnRelay: { enabled: false, domain: 'r.example', port: 8443, wsPort: 8080, wsPath: 'x' } },
    {},
  ],
  ['a text for a switch', { relayOnly: 'true', allowDirect: 0 }, {}],
  ['a hidden origin', { cdnRelay: { originHidden: true } }, { originHidden: true, suppressDirectSk6: true }],
  ['no direct way', { allowDirect: false }, { allowDirect: false, suppressDirectSk6: true }],
])('relay of a configuration with %s', (_, config, changes) => {
  expect(compactRelayConfig(config)).toEqual({ ...plainRelay, ...changes });
});
