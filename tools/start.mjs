// npm start: installs, builds and serves the page, and says only what a person needs to know.
// npm start -- --port 8080 --host serves it there, to other machines too; --open shows it in the browser.
import { parseArgs } from 'node:util'
import { root } from './root.mjs'
import { run, runTool } from './run.mjs'

const { values: options } = parseArgs({
  // "--host" may stand alone: to all machines.
  strict: false,
  options: { port: { type: 'string' }, host: { type: 'string' }, open: { type: 'boolean' } },
})
const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm'

console.log('Installing packages (about a minute the first time)')
let code = await run(npm, ['install', '--include=dev', '--no-audit', '--no-fund', '--loglevel=error', '--silent'])
if (code === 0) {
  console.log('Building')
  code = await runTool('vite', 'build', '--logLevel', 'error')
}
if (code === 0) await serve()
else process.exitCode = code

async function serve() {
  const { preview } = await import('vite')
  const { port, host, open } = options
  const server = await preview({
    root,
    logLevel: 'error',
    preview: { port: port ? Number(port) : undefined, host, open },
  })
  const { local = [], network = [] } = server.resolvedUrls ?? {}
  console.log(`Vornhall is ready: ${[...local, ...network].join(' ')}   (Ctrl+C ends it)`)
}
