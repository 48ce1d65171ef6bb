const layers = ['app', 'components', 'hooks', 'libs', 'utils', 'platform', 'settings'];
const product = `^(entry\\.ts$|(${layers.join('|')})/)`;
const tests = '\\.test\\.tsx?$';

/** Each folder may import from those after it in the list, never from those before. */
const arrows = layers.slice(1).map((layer, at) => ({
  name: `${layer}-imports-downwards`,
  severity: 'error',
  from: { path: `^${layer}/`, pathNot: tests },
  to: { path: `^(${layers.slice(0, at + 1).join('|')})/` },
}));

/** The concerns under `utils/`, lowest first. Each may import only from those before it. */
const ladder = [
  // What anything may use
  'common', 'logger', 'screen', 'notices', 'network-state', 'probe-flight-registry', 'always-on-guide',
  // The tunnel's ground, and what the app tells of itself
  'tunnel', 'outbound-ban-list', 'slow-proxy-drop-list', 'protocol-switch', 'dns-death', 'telemetry', 'fire-marker',
  // The way to the backend
  'backend', 'brand', 'website', 'credentials', 'member-api', 'token-refresh', 'member-auth-retry', 'routing', 'logs',
  'api-interceptor', 'connectivity-reporter', 'pool-health', 'config-rotate', 'crash',
  // Nodes and connections
  'probes', 'nodes', 'protocol-probe-runner', 'member-connection', 'connection-manager', 'captive-portal',
  'reconnect-manager', 'session-end', 'diagnostics', 'preflight-diagnostic',
  // What a user does
  'version-check', 'announcements', 'account', 'plans', 'commerce', 'dashboard', 'launch',
];

const rungs = ladder.map((concern, at) => ({
  name: `${concern}-imports-from-lower-rungs`,
  severity: 'error',
  from: { path: `^utils/${concern}/`, pathNot: tests },
  to: { path: '^utils/', pathNot: `^utils/(${ladder.slice(0, at + 1).join('|')})/` },
}));

/** Libraries that reach the device; only `platform/` may know them. */
const deviceLibraries = [
  '@react-native-async-storage',
  '@react-native-community/netinfo',
  'expo-(secure-store|file-system|local-authentication|notifications|clipboard|sharing|updates|application|device|localization|constants|crypto|linking)',
  'react-native-(tcp-socket|webview)',
].join('|');

/** Where the app begins: its entry, its routes, and what a browser's build takes in place of a file for Android. */
const loadedByThemselves = ['^entry\\.ts$', '^app/', '\\.web\\.tsx?$'];

/** Files that no screen or service reaches, each with the reason why it stays. */
const usedByNothing = [
  // The app's own builders of engine profiles, with what only they need: today the native part builds the profiles.
  '^libs/vedo/in-process/',
  '^settings/in-process-profile\\.ts$',
  '^utils/common/seeded-random\\.ts$',
  // Declares types to the compiler, which needs no import for that.
  '\\.d\\.ts$',
];

module.exports = {
  forbidden: [
    {
      name: 'no-cycles',
      severity: 'error',
      from: { path: product },
      // Types are gone when the app runs, and may lead back to the code that they describe.
      to: { circular: true, viaOnly: { dependencyTypesNot: ['type-only'] } },
    },
    ...arrows,
    ...rungs,
    {
      name: 'every-concern-has-its-rung',
      severity: 'error',
      from: {},
      to: { path: '^utils/', pathNot: `^utils/(${ladder.join('|')})/` },
    },
    {
      name: 'device-libraries-behind-platform',
      severity: 'error',
      from: { path: product, pathNot: '^platform/' },
      to: { path: `node_modules/(${deviceLibraries})/` },
    },
    {
      name: 'no-test-code-in-the-app',
      severity: 'error',
      from: { path: product, pathNot: `${tests}|\\.web\\.tsx?$` },
      to: { path: '^(tests|tools)/' },
    },
    {
      name: 'simulated-engine-stays-in-the-browser',
      severity: 'error',
      from: { path: product, pathNot: `${tests}|\\.web\\.tsx?$|^platform/simulated/` },
      to: { path: '^platform/simulated/' },
    },
    {
      name: 'something-uses-every-file',
      severity: 'error',
      from: { path: loadedByThemselves },
      to: { path: product, pathNot: [tests, ...loadedByThemselves, ...usedByNothing], reachable: false },
    },
  ],
  options: {
    doNotFollow: { path: 'node_modules' },
    exclude: { path: '^(dist|\\.expo)/' },
    tsConfig: { fileName: 'tsconfig.json' },
    tsPreCompilationDeps: true,
    enhancedResolveOptions: { extensions: ['.ts', '.tsx', '.web.ts', '.web.tsx', '.js', '.json'] },
  },
};
