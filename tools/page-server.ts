import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build, preview } from 'vite'
import { root } from './root.mjs'

export interface PageServer {
  url: string
  /** Holds the built files. */
  outDir: string
  /** Stops serving and removes the built files. */
  close(): Promise<void>
}

/** Builds the page into a temporary folder and serves it on a free port, so that the checkout's `dist` stays as it is. */
export async function serveBuiltPage(): Promise<PageServer> {
  const outDir = await mkdtemp(join(tmpdir(), 'vornhall-page-'))
  const removeFiles = () => rm(outDir, { recursive: true, force: true })
  try {
    await build({ root, logLevel: 'warn', build: { outDir, emptyOutDir: true } })
    const server = await preview({
      root,
      logLevel: 'warn',
      build: { outDir },
      preview: { port: 0, host: 'localhost', open: false },
    })
    const url = server.resolvedUrls!.local[0]!
    return {
      url,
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
