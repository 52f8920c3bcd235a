// npm test: installs what the tests need, then checks types, code, formatting and behaviour.
import { readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, relative } from 'node:path'
import { findChromium } from './chromium.mjs'
import { root } from './root.mjs'
import { run, runTool } from './run.mjs'

/** More than these are no accident. */
const MOST_REPEATED = 25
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
await step('Tests', runTests)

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

/** Whatever fails in a browser is tried a second time by itself: a busy machine may answer too late. */
async function runTests() {
  const report = join(tmpdir(), `tests-${process.pid}.json`)
  const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${report}`]
  const code = await runTool('vitest', 'run', ...reporters, ...process.argv.slice(2))
  const files = code === 0 ? [] : await unfinishedFiles(report)
  await rm(report, { force: true })
  const isInBrowser = (file) => file.endsWith('.page.test.ts') || file.startsWith('tests/e2e/')
  if (files.length === 0 || files.length > MOST_REPEATED || !files.every(isInBrowser)) return code
  console.log(`\nA second time, by themselves:\n${files.join('\n')}`)
  return runTool('vitest', 'run', ...files)
}

async function unfinishedFiles(report) {
  try {
    const { testResults } = JSON.parse(await readFile(report, 'utf8'))
    const isDone = ({ status, assertionResults }) => status === 'passed' && assertionResults.length > 0
    return testResults.filter((file) => !isDone(file)).map(({ name }) => relative(root, name).replaceAll('\\', '/'))
  } catch {
    return []
  }
}
