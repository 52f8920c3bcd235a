// npm test: installs what the tests need, then checks types, code, formatting and behaviour.
import { execFileSync } from 'node:child_process'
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
const fonts = missingFonts()
if (fonts.length > 0) await step('Fonts', () => installFonts(fonts))
await step('Types', () => run(process.execPath, ['tools/types.mjs']))
await step('Code and formatting', () => run(process.execPath, ['tools/lint.mjs']))
await step('Tests', () => runTool('vitest', 'run', ...process.argv.slice(2)))

/** From Debian's (or Ubuntu's) own packages; elsewhere the person installs a browser and may name it. */
async function installChromium() {
  if ((await installPackages('chromium')) && findChromium()) return 0
  console.error('Chromium could not be installed. Install it, or set CHROMIUM_PATH to its program, and try again.')
  return 1
}

/**
 * Debian's packages of fonts that are missing here. Widths of letters decide where lines break and where a press goes, so
 * tests need the fonts that documents name, or others as wide, and Chinese ones.
 */
function missingFonts() {
  const packages = {
    Carlito: 'fonts-crosextra-carlito',
    'Liberation Sans': 'fonts-liberation',
    ':charset=5408': 'fonts-droid-fallback',
  }
  try {
    return Object.keys(packages)
      .filter((pattern) => execFileSync('fc-list', [pattern, 'family'], { encoding: 'utf8' }).trim() === '')
      .map((pattern) => packages[pattern])
  } catch {
    // Other systems bring fonts of their own.
    return []
  }
}

async function installFonts(packages) {
  if (!(await installPackages(...packages))) {
    console.error(`These fonts could not be installed: ${packages.join(', ')}. Some tests may fail without them.`)
  }
  return 0
}

async function installPackages(...names) {
  const asRoot = process.getuid?.() === 0 ? [] : ['sudo']
  const apt = (...args) => {
    const [command, ...rest] = [...asRoot, 'apt-get', ...args]
    return run(command, rest, { env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' } })
  }
  try {
    return (await apt('update', '-q')) === 0 && (await apt('install', '-qy', '--no-install-recommends', ...names)) === 0
  } catch (error) {
    console.error(error.message)
    return false
  }
}
