import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { dirname, join, sep } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { rolldown } from 'rolldown'

const source = fileURLToPath(new URL('../../src/', import.meta.url))
const cache = fileURLToPath(new URL('../../node_modules/.cache/documents/', import.meta.url))

/**
 * The suite's loaders ask for the digests of built kernels. Most kinds run kernels from their source; those that name
 * `kernels` find them where the checker put them.
 */
const builtModules = {
  'virtual:kernels': 'export const pinnedKernel = async (name) => globalThis.builtKernels?.[name]',
  // Node fetches no files by itself.
  'virtual:pdf-data': `
    import { readFile } from 'node:fs/promises'
    const { fetch } = globalThis
    globalThis.fetch = async (address, options) =>
      String(address).startsWith('file:') ? new Response(await readFile(new URL(address))) : fetch(address, options)
    export const pdfDataUrl = '${new URL('../../node_modules/pdfjs-dist/', import.meta.url).href}'`,
}
const asBuilt = {
  name: 'as-built',
  resolveId: (id) => (id in builtModules || /\.css(?:\?\w+)?$|^\..*[?&]url\b/.test(id) ? id : undefined),
  // Documents are opened without a screen.
  load: (id) =>
    builtModules[id] ??
    (/\.(?:vue|css)(?:\?\w+)?$|[?&]url\b/.test(id) ? { code: 'export default {}', moduleType: 'js' } : null),
}

const nameOf = (file) => dirname(file).split(sep).join('/')

/**
 * Bundles every `documents.ts` of the source and gives its kinds. One that doesn't build or load
 * stands in the list with its error, so that the others still run. `remove` deletes the bundles. A word that begins with
 * the name of a folder leaves all others out.
 */
export async function loadKinds(words = []) {
  await mkdir(cache, { recursive: true })
  const folder = await mkdtemp(cache)
  const all = (await readdir(source, { recursive: true })).filter((file) => /(^|[/\\])documents\.ts$/.test(file)).sort()
  const named = all.filter((file) => words.some((word) => `${word} `.startsWith(`${nameOf(file)} `)))
  const files = named.length > 0 ? named : all
  const kinds = await Promise.all(
    files.map(async (file) => {
      const name = nameOf(file)
      try {
        const module = await bundle(join(source, file), join(folder, `${name.replaceAll('/', '-')}.mjs`))
        const { documents } = await import(module)
        return [documents].flat().map((kind, index) => ({
          name: kind.name ? `${name} ${kind.name}` : name,
          module,
          index,
          extensions: kind.extensions,
          limits: kind.limits ?? {},
          kernels: kind.kernels ?? [],
        }))
      } catch (error) {
        return [{ name, extensions: [], error }]
      }
    }),
  )
  return { kinds: kinds.flat(), folder, remove: () => rm(folder, { recursive: true, force: true }) }
}

/** Digests and addresses of kernels by their names, built into the folder of a run. */
export async function buildKernels(names, folder) {
  const tools = await import(
    await bundle(fileURLToPath(new URL('../kernels.ts', import.meta.url)), join(folder, 'kernels.mjs'))
  )
  const entries = tools.suiteKernels(join(source, 'kernels/'))
  const built = await Promise.all(
    names.map(async (name) => {
      const { code, digest } = await tools.bundleKernel(entries[name], { minify: false })
      const file = join(folder, `${name}.js`)
      await writeFile(file, code)
      return [name, { digest, url: pathToFileURL(file).href }]
    }),
  )
  return Object.fromEntries(built)
}

export async function bundle(input, file) {
  const build = await rolldown({
    input,
    platform: 'node',
    tsconfig: true,
    // Addresses of files of libraries that the built page loads, and a library that reads files beside its own.
    external: [/^[^.].*[?&]url\b/, 'fontkit'],
    plugins: [asBuilt],
    logLevel: 'silent',
  })
  try {
    await build.write({ file, format: 'es', codeSplitting: false, sourcemap: true })
  } finally {
    await build.close()
  }
  return pathToFileURL(file).href
}
