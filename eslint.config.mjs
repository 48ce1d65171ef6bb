import hooks from 'eslint-plugin-react-hooks';
import tseslint from 'typescript-eslint';

/** Names that a browser or Node.js has and a phone's script engine has not. */
const foreignGlobals = ['Buffer', 'process', 'document', 'window', 'localStorage', 'sessionStorage', 'navigator'];

export default tseslint.config(
  { ignores: ['node_modules', 'dist', '.expo', '**/*.js', '**/*.cjs', '**/*.mjs', '**/*.d.ts'] },
  ...tseslint.configs.recommended,
  {
    languageOptions: {
      parserOptions: {
        project: ['./tsconfig.json', './tsconfig.web.json', './tsconfig.tools.json'],
        tsconfigRootDir: import.meta.dirname,
      },
    },
    plugins: { 'react-hooks': hooks },
    rules: {
      'react-hooks/rules-of-hooks': 'error',
      'react-hooks/exhaustive-deps': 'error',
      '@typescript-eslint/no-explicit-any': 'error',
      '@typescript-eslint/no-floating-promises': [
        'error',
        { allowForKnownSafeCalls: [{ from: 'package', name: ['test', 'it', 'describe'], package: 'node:test' }] },
      ],
      '@typescript-eslint/no-misused-promises': ['error', { checksVoidReturn: { attributes: false } }],
      '@typescript-eslint/consistent-type-imports': ['error', { fixStyle: 'inline-type-imports' }],
      'no-empty': ['error', { allowEmptyCatch: false }],
      eqeqeq: ['error', 'always', { null: 'ignore' }],
    },
  },
  {
    files: ['entry.ts', '{app,components,hooks,libs,utils,platform,settings}/**/*.{ts,tsx}'],
    ignores: ['**/*.test.*', '**/*.web.*'],
    rules: {
      // A release prints into the phone's system log: see `devConsole`.
      'no-console': 'error',
      'no-restricted-globals': ['error', ...foreignGlobals],
      'no-restricted-imports': [
        'error',
        {
          name: 'expo-router',
          importNames: ['useLocalSearchParams', 'useGlobalSearchParams'],
          message: 'Any link may set route parameters: read them with useRouteText.',
        },
      ],
    },
  },
);
