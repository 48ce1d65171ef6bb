import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { build } from 'esbuild';
import type { Browser, Page } from 'playwright-core';
import { newProfile } from './launch';

const root = join(__dirname, '../..');

/** Parts of the app as a browser build holds them, without its screens, under the global `device`. */
async function bundleModules(names: readonly string[]): Promise<string> {
  const pathOf = (name: string) => (name.includes('/') ? name : `platform/${name}`);
  const imports = names.map((name, at) => `import * as module${at} from '@/${pathOf(name)}';`);
  const members = names.map((name, at) => `'${name}': module${at}`);
  const result = await build({
    stdin: {
      contents: `${imports.join('\n')}\nObject.assign(globalThis, { device: { ${members.join(', ')} } });`,
      resolveDir: root,
      loader: 'ts',
    },
    bundle: true,
    write: false,
    format: 'iife',
    alias: { 'react-native': 'react-native-web' },
    define: { 'process.env.NODE_ENV': '"production"' },
    resolveExtensions: ['.web.tsx', '.web.ts', '.tsx', '.ts', '.js'],
    tsconfigRaw: { compilerOptions: { paths: { '@/*': [join(root, '*')] } } },
  });
  return result.outputFiles[0]?.text ?? '';
}

/** Serves the page for as long as the test's process lives. */
async function serve(script: string): Promise<string> {
  const server = createServer(({ url }, response) => {
    const isScript = url === '/device.js';
    response.setHeader('content-type', isScript ? 'text/javascript' : 'text/html');
    response.end(isScript ? script : '<!doctype html><title>device</title><body><script src="/device.js"></script>');
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  server.unref();
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
}

/**
 * Opens a page that holds the named files of the device layer, or any others by their path;
 * `globals` are there before it loads.
 */
export async function openDevicePage(browser: Browser, names: readonly string[], globals: object = {}): Promise<Page> {
  const page = await (await newProfile(browser)).newPage();
  await page.addInitScript((values) => void Object.assign(globalThis, values), globals);
  await page.goto(await serve(await bundleModules(names)));
  return page;
}
