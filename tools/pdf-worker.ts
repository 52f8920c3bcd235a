import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import type { Plugin } from 'vite'

const { resolve } = createRequire(import.meta.url)
const script = 'pdfjs-dist/legacy/build/pdf.worker.min.mjs'
const cache = join(import.meta.dirname, '../node_modules/.cache/pdf-worker')

const joined = /(function runBidiTransform\((\w+)\)\{let \w+=\2\.str)(\.join\(""\))/
const letters = '[\\u0590-\\u08ff\\ufb1d-\\ufdff\\ufe70-\\ufefc]'
/** Signs come as they are seen, from the left. Some files have vowel marks before their letter for that reason. */
const turned = `.map(e=>/^(?!\\p{M})${letters}/u.test(e)?[...e.normalize("NFKC")].reverse().join(""):e)`
/** Fonts often don't say what the strokes are that lengthen words in justified lines. */
const unstretched = `.replace(/(?<=${letters})[\\0-\\x08\\x0e-\\x1f]+|[\\0-\\x08\\x0e-\\x1f]+(?=${letters})/g,"")`

/**
 * Gives Arabic words of PDF files their letters in the right order. The library turns what it reads from right to left
 * letter by letter, also where one sign stands for two of them, as in every "لا".
 */
export function pdfWorker(): Plugin {
  return {
    name: 'vornhall:pdf-worker',
    enforce: 'pre',
    resolveId(id) {
      if (id !== `${script}?url`) return undefined
      const code = readFileSync(resolve(script), 'utf8')
      if (!joined.test(code)) throw new Error('pdfjs-dist reads texts differently now: is this plugin needed?')
      mkdirSync(cache, { recursive: true })
      const path = join(cache, 'pdf.worker.min.mjs')
      writeFileSync(path, code.replace(joined, `$1${turned}$3${unstretched}`))
      return `${path}?url`
    },
  }
}
