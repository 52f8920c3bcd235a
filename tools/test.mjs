// npm test: installs what the tests need, then checks types, code, formatting and behaviour.
import { findChromium } from './chromium.mjs'
import { run, runTool } from './run.mjs'

const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm'

async function step(name, work) {
  const start = performance.now()
  console.log(`\n${name}`)
  const code = await work()
  console.log(`${code === 0 ? 'Passed' : 'FAILED'}: ${name} (${((performance.now() - start) / 1000).toFixed(1)} s)`)
  if (code !== 0) process.exit(code)
}

await step('Packages', () => run(npm, ['install', '--include=dev', '--no-audit', '--no-fund', '--loglevel=error']))
if (!findChromium()) await step('Chromium', installChromium)
await step('Types', () => run(process.execPath, ['tools/types.mjs']))
await step('Code and formatting', () => run(process.execPath, ['tools/lint.mjs']))
await step('Tests', () => runTool('vitest', 'run', ...process.argv.slice(2)))

/** From Debian's (or Ubuntu's) own packages; elsewhere the person installs a browser and may name it. */
async function installChromium() {
  const asRoot = process.getuid?.() === 0 ? [] : ['sudo']
  const apt = (...args) => {
    const [command, ...rest] = [...asRoot, 'apt-get', ...args]
    return run(command, rest, { env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' } })
  }
  try {
    const code = (await apt('update', '-q')) || (await apt('install', '-qy', '--no-install-recommends', 'chromium'))
    if (code === 0 && findChromium()) return 0
  } catch (error) {
    console.error(error.message)
  }
  console.error('Chromium could not be installed. Install it, or set CHROMIUM_PATH to its program, and try again.')
  return 1
}
