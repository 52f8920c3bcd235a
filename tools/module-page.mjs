import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { join, relative } from 'node:path'
import vue from '@vitejs/plugin-vue'
import { bundle } from './documents/modules.mjs'
import { serveBuiltPage } from './page-server.mjs'
import { root } from './root.mjs'

/**
 * Builds and serves an empty page that can load the given source files: `window.loadModule(file)` there gives a module's
 * exports. `script` runs first and may import from the checkout by absolute paths.
 *
 * @param {readonly string[]} files below the checkout
 */
export async function serveModules(files, script = '') {
  const cache = join(root, 'node_modules/.cache')
  await mkdir(cache, { recursive: true })
  const folder = await mkdtemp(join(cache, 'module-page-'))
  const removeFiles = () => rm(folder, { recursive: true, force: true })
  try {
    const loaders = files.map((file) => {
      const path = relative(folder, join(root, file)).replaceAll('\\', '/')
      return `${JSON.stringify(file)}: () => import(${JSON.stringify(path)})`
    })
    await writeFile(join(folder, 'index.html'), '<!doctype html><body><script type="module" src="./main.js"></script>')
    await writeFile(
      join(folder, 'main.js'),
      `${script}\nconst loaders = { ${loaders.join(', ')} }\nwindow.loadModule = (file) => loaders[file]()\n`,
    )
    const tools = await import(await bundle(join(root, 'tools/kernels.ts'), join(folder, 'kernels.mjs')))
    const entries = tools.suiteKernels(join(root, 'src/kernels/'))
    const server = await serveBuiltPage({
      root: folder,
      configFile: false,
      base: './',
      resolve: { alias: { '@': join(root, 'src') } },
      plugins: [vue(), tools.kernels({ entries })],
      worker: { format: 'es', plugins: () => [vue(), tools.kernels({ entries, emit: false })] },
    })
    return { url: server.url, close: () => Promise.all([server.close(), removeFiles()]) }
  } catch (error) {
    await removeFiles()
    throw error
  }
}
