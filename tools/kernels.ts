import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import { relative } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { rolldown, VERSION as rolldownVersion } from 'rolldown'
import type { Plugin } from 'vite'
import { kernelAssets } from '../src/core/kernels/asset-table.ts'
import { cachedBundle } from './bundle-cache.ts'
import { root } from './root.mjs'

const kernelsFolder = fileURLToPath(new URL('../src/kernels/', import.meta.url))
const cacheFolder = fileURLToPath(new URL('../node_modules/.cache/kernels/', import.meta.url))

const moduleId = 'virtual:kernels'

export interface KernelFile {
  code: string
  digest: string
  /** Every source file that went into it. */
  sources: readonly string[]
}

/** One self-contained module from a kernel's entry; the same sources give the same bytes. */
export async function bundleKernel(entry: string, { minify = true } = {}): Promise<KernelFile> {
  const name = `${relative(root, entry)} ${minify} ${rolldownVersion}`
  const { code, sources } = await cachedBundle(name, () => bundle(entry, minify))
  return { code, digest: createHash('sha256').update(code).digest('hex'), sources }
}

async function bundle(entry: string, minify: boolean) {
  const sources: string[] = []
  const bundle = await rolldown({
    input: entry,
    plugins: [{ name: 'sources', moduleParsed: ({ id }) => void sources.push(id) }],
    platform: 'browser',
    tsconfig: true,
    checks: { pluginTimings: false },
    onLog(level, log, handle) {
      if (log.code === 'UNRESOLVED_IMPORT') throw new Error(log.message)
      handle(level, log)
    },
  })
  try {
    const { output } = await bundle.generate({
      format: 'es',
      codeSplitting: false,
      minify,
      sourcemap: minify ? false : 'inline',
    })
    const [{ code, imports }] = output
    if (imports.length > 0)
      throw new Error(`The kernel ${entry} is not self-contained: it imports ${imports.join(', ')}`)
    return { code, sources }
  } finally {
    await bundle.close()
  }
}

/**
 * Ships the document kernels: a build emits each as `assets/NAME-DIGEST.js`, so that pages that are open find theirs
 * after an update, and as `assets/NAME.js` for hosts that look for it by its name. Development and tests bundle a kernel
 * when it is first asked for. `virtual:kernels` gives the digests that loaders insist on.
 * Workers get the same digests, but only the page's build emits the files. `entries`
 * gives the entry file of each kernel by name.
 */
export function kernels({
  emit = true,
  entries = suiteKernels(),
}: { emit?: boolean; entries?: Readonly<Record<string, string>> } = {}): Plugin {
  const files = new Map<string, Promise<KernelFile>>()
  /** Source files of the kernels bundled so far, for reloading the page when one changes. */
  const sources = new Map<string, readonly string[]>()
  let serving = false

  const kernelFile = (name: string): Promise<KernelFile> => {
    let file = files.get(name)
    if (!file) {
      file = bundleKernel(entries[name]!, { minify: !serving })
      files.set(name, file)
      file.then(
        (done) => sources.set(name, done.sources),
        () => files.delete(name),
      )
    }
    return file
  }

  return {
    name: 'vornhall:kernels',

    configResolved(config) {
      serving = config.command === 'serve'
    },

    resolveId(id) {
      if (id === moduleId || id.startsWith(`${moduleId}/`)) return `\0${id}`
    },

    async load(id, options) {
      if (id === `\0${moduleId}`) return serving ? lazyDigests(entries) : fixedDigests(entries, kernelFile)
      if (!id.startsWith(`\0${moduleId}/`)) return
      const name = id.slice(moduleId.length + 2)
      const { code, digest } = await kernelFile(name)
      let url = `new URL('/assets/' + name + '.js', import.meta.url).href`
      if (options?.ssr) {
        const path = `${cacheFolder}${digest}.js`
        await mkdir(cacheFolder, { recursive: true })
        await writeFile(path, code)
        url = JSON.stringify(pathToFileURL(path).href)
      }
      return `const name = '${name}'\nexport default { digest: '${digest}', url: ${url} }`
    },

    async generateBundle() {
      if (!emit) return
      for (const name of Object.keys(entries)) {
        const { code, digest } = await kernelFile(name)
        for (const file of [name, releasedName(name, digest)])
          this.emitFile({ type: 'asset', fileName: `assets/${file}.js`, source: code })
      }
    },

    configureServer(server) {
      server.middlewares.use((request, response, next) => {
        const name = /\/assets\/([\w-]+)\.js(?:\?|$)/.exec(request.url ?? '')?.[1]
        if (!name || !Object.hasOwn(entries, name)) return next()
        kernelFile(name).then(({ code }) => {
          response.setHeader('Content-Type', 'text/javascript')
          response.setHeader('Cache-Control', 'no-cache')
          response.end(code)
        }, next)
      })
    },

    hotUpdate({ file }) {
      let changed = false
      for (const [name, bundled] of sources) {
        if (!bundled.includes(file)) continue
        files.delete(name)
        const module = this.environment.moduleGraph.getModuleById(`\0${moduleId}/${name}`)
        if (module) this.environment.moduleGraph.invalidateModule(module)
        changed = true
      }
      if (changed) this.environment.hot.send({ type: 'full-reload' })
    },
  }
}

/** The suite's kernels, as far as they are there. */
export function suiteKernels(folder = kernelsFolder): Record<string, string> {
  const entries = Object.entries(kernelAssets).map(([name, entry]) => [name, folder + entry])
  return Object.fromEntries(entries.filter(([, entry]) => existsSync(entry!)))
}

/** Each kernel is a module of its own, so that nobody waits for those that aren't used. */
function lazyDigests(entries: Readonly<Record<string, string>>): string {
  const loaders = Object.keys(entries).map((name) => `'${name}': () => import('${moduleId}/${name}')`)
  return `const kernels = { ${loaders.join(', ')} }
export const pinnedKernel = async (name) => (await kernels[name]?.())?.default`
}

async function fixedDigests(
  entries: Readonly<Record<string, string>>,
  kernelFile: (name: string) => Promise<KernelFile>,
) {
  const files: Record<string, { digest: string; file: string }> = {}
  for (const name of Object.keys(entries)) {
    const { digest } = await kernelFile(name)
    files[name] = { digest, file: `${releasedName(name, digest)}.js` }
  }
  return `const files = ${JSON.stringify(files)}
const here = import.meta.url
export const pinnedKernel = async (name) =>
  files[name] && { digest: files[name].digest, url: new URL(files[name].file, here).href }`
}

const releasedName = (name: string, digest: string) => `${name}-${digest.slice(0, 8)}`
