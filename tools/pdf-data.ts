import { createReadStream, readdirSync, readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import type { Plugin } from 'vite'

const { resolve } = createRequire(import.meta.url)
const library = dirname(resolve('pdfjs-dist/package.json'))

/** Where the files of each folder come from. */
const folders: Readonly<Record<string, string>> = {
  cmaps: join(library, 'cmaps'),
  iccs: join(library, 'iccs'),
  standard_fonts: join(library, 'standard_fonts'),
  wasm: join(library, 'wasm'),
  /** Whole fonts, to be embedded in files. */
  fonts: join(dirname(resolve('@embedpdf/fonts-sc')), '../fonts'),
  licenses: join(dirname(resolve('@embedpdf/fonts-sc')), '..'),
}
/** Where not all files of a folder are wanted. */
const wanted: Readonly<Record<string, RegExp>> = { fonts: /-Regular\./, licenses: /^LICENSE$/ }
const namesIn = (folder: string) => readdirSync(folders[folder]!).filter((name) => wanted[folder]?.test(name) ?? true)
const moduleId = 'virtual:pdf-data'

/**
 * Ships what the PDF renderer fetches for some documents: character maps, standard fonts, decoders and colour
 * profiles; and a font for what is written into PDFs.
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
      for (const folder of Object.keys(folders)) {
        for (const name of namesIn(folder)) {
          const source = readFileSync(join(folders[folder]!, name))
          this.emitFile({ type: 'asset', fileName: `assets/pdf/${folder}/${name}`, source })
        }
      }
    },
    configureServer(server) {
      server.middlewares.use((request, response, next) => {
        const [, folder, name] = /\/assets\/pdf\/(\w+)\/([\w.-]+)(?:\?|$)/.exec(request.url ?? '') ?? []
        if (!folder || !name || !Object.hasOwn(folders, folder)) return next()
        if (name.endsWith('.wasm')) response.setHeader('Content-Type', 'application/wasm')
        createReadStream(join(folders[folder]!, name))
          .on('error', () => next())
          .pipe(response)
      })
    },
  }
}
