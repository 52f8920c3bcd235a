import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build, preview } from 'vite'
import { root } from './root.mjs'

/**
 * Builds the page into a temporary folder and serves it on a free port, so that the checkout's `dist` stays as it is.
 * `close` stops serving and removes the files. With `config`, builds another page the same way.
 *
 * @param {import('vite').InlineConfig} [config]
 */
export async function serveBuiltPage(config = {}) {
  const outDir = await mkdtemp(join(tmpdir(), 'vornhall-page-'))
  const removeFiles = () => rm(outDir, { recursive: true, force: true })
  const settings = { root, logLevel: /** @type {const} */ ('warn'), ...config }
  try {
    await build({ ...settings, build: { ...config.build, outDir, emptyOutDir: true } })
    const server = await preview({
      ...settings,
      build: { outDir },
      preview: { port: 0, host: 'localhost', open: false },
    })
    return {
      url: /** @type {string} */ (server.resolvedUrls?.local[0]),
      outDir,
      async close() {
        await server.close()
        await removeFiles()
      },
    }
  } catch (error) {
    await removeFiles()
    throw error
  }
}
