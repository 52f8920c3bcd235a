import { createReadStream, readdirSync, readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import type { Plugin } from 'vite'

const library = dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'))
const folders = ['cmaps', 'iccs', 'standard_fonts', 'wasm']
const moduleId = 'virtual:pdf-data'

/**
 * Ships what the PDF renderer fetches for some documents: character maps, standard fonts, decoders and colour profiles.
 * `virtual:pdf-data` gives their address.
 */
export function pdfData({ emit = true } = {}): Plugin {
  let isServing = false
  return {
    name: 'vornhall:pdf-data',
    configResolved(config) {
      isServing = config.command === 'serve'
    },
    resolveId: (id) => (id === moduleId ? `\0${moduleId}` : undefined),
    load(id) {
      if (id !== `\0${moduleId}`) return undefined
      const address = isServing ? "new URL('/assets/pdf/', location.href)" : "new URL('pdf' + '/', import.meta.url)"
      return `export const pdfDataUrl = ${address}.href`
    },
    generateBundle() {
      if (!emit) return
      for (const folder of folders) {
        for (const name of readdirSync(join(library, folder))) {
          const source = readFileSync(join(library, folder, name))
          this.emitFile({ type: 'asset', fileName: `assets/pdf/${folder}/${name}`, source })
        }
      }
    },
    configureServer(server) {
      server.middlewares.use((request, response, next) => {
        const [, folder, name] = /\/assets\/pdf\/(\w+)\/([\w.-]+)(?:\?|$)/.exec(request.url ?? '') ?? []
        if (!folder || !name || !folders.includes(folder)) return next()
        if (name.endsWith('.wasm')) response.setHeader('Content-Type', 'application/wasm')
        createReadStream(join(library, folder, name))
          .on('error', () => next())
          .pipe(response)
      })
    },
  }
}
