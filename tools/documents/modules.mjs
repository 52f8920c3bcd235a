import { mkdir, mkdtemp, readdir, rm } from 'node:fs/promises'
import { dirname, join, relative, sep } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { rolldown } from 'rolldown'

const source = fileURLToPath(new URL('../../src/', import.meta.url))
const cache = fileURLToPath(new URL('../../node_modules/.cache/documents/', import.meta.url))

/** The suite's loaders ask for the digests of built kernels; here kernels run from their source. */
const noBuiltKernels = {
  name: 'no-built-kernels',
  resolveId: (id) => (id === 'virtual:kernels' ? id : undefined),
  load: (id) => (id === 'virtual:kernels' ? 'export const pinnedKernel = async () => undefined' : undefined),
}

/**
 * Bundles every `documents.ts` of the source and gives its kinds. One that doesn't build or load
 * stands in the list with its error, so that the others still run. `remove` deletes the bundles.
 */
export async function loadKinds() {
  await mkdir(cache, { recursive: true })
  const folder = await mkdtemp(cache)
  const files = (await readdir(source, { recursive: true }))
    .filter((file) => /(^|[/\\])documents\.ts$/.test(file))
    .sort()
  const kinds = await Promise.all(
    files.map(async (file) => {
      const name = dirname(relative(source, join(source, file)))
        .split(sep)
        .join('/')
      try {
        const module = await bundle(join(source, file), join(folder, `${name.replaceAll('/', '-')}.mjs`))
        const { documents } = await import(module)
        return [documents].flat().map((kind, index) => ({
          name,
          module,
          index,
          extensions: kind.extensions,
          limits: kind.limits ?? {},
        }))
      } catch (error) {
        return [{ name, extensions: [], error }]
      }
    }),
  )
  return { kinds: kinds.flat(), remove: () => rm(folder, { recursive: true, force: true }) }
}

export async function bundle(input, file) {
  const build = await rolldown({
    input,
    platform: 'node',
    tsconfig: true,
    // Addresses of files that the built page loads, and a library that reads files beside its own.
    external: [/[?&]url\b/, 'fontkit'],
    plugins: [noBuiltKernels],
    logLevel: 'silent',
  })
  try {
    await build.write({ file, format: 'es', codeSplitting: false, sourcemap: true })
  } finally {
    await build.close()
  }
  return pathToFileURL(file).href
}
