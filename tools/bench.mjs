// npm run bench [-- WORD]: runs the benchmarks whose name or file contains the word. Each figure is also given as a
// multiple of a fixed piece of work done in between, so that runs on different or busy machines can be compared.
import { fork } from 'node:child_process'
import { mkdir, mkdtemp, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { chromium } from 'playwright'
import { measure, median, referenceWork } from './bench/measure.mjs'
import { findChromium } from './chromium.mjs'
import { bundle } from './documents/modules.mjs'
import { serveModules } from './module-page.mjs'
import { serveBuiltPage } from './page-server.mjs'
import { root } from './root.mjs'

/**
 * Without an argument the word is empty, which each name contains, so nothing is left out.
 */
const word = process.argv[2] ?? ''
let failed = 0

/**
 * The paths are relative to the root, begin with the place given here and have forward slashes.
 * The filters below sort files by that beginning and by their ending. The word isn't applied yet,
 * since it may also match a benchmark's name, which is known once the file has been loaded.
 */
const files = (await Promise.all(['src', 'tests/e2e'].map(benchFiles))).flat()
await mkdir(join(root, 'node_modules/.cache'), { recursive: true })
/**
 * The parent must exist before this call. A folder for each run keeps bundles of runs at the same
 * time apart.
 */
const folder = await mkdtemp(join(root, 'node_modules/.cache/bench-'))
try {
  console.log(`${''.padEnd(68)}${'median'.padStart(12)}${'× fixed work'.padStart(14)}`)
  for (const file of files.filter((name) => name.startsWith('src/') && !name.endsWith('.page.bench.ts'))) {
    // One file after another: side by side they would take processor time from each other and
    // spoil the figures.
    await inNode(file)
  }
  const inPage = files.filter((name) => name.endsWith('.page.bench.ts'))
  if (inPage.length > 0) await inChromium(inPage)
  const whole = files.filter((name) => name.startsWith('tests/'))
  if (whole.length > 0) await onBuiltPage(whole)
} finally {
  await rm(folder, { recursive: true, force: true })
}
// Set rather than exiting at once, so that output still under way gets written.
process.exitCode = failed > 0 ? 1 : 0

async function benchFiles(place) {
  const names = await readdir(join(root, place), { recursive: true })
  return names
    .filter((name) => name.endsWith('.bench.ts'))
    .map((name) => `${place}/${name.replaceAll('\\', '/')}`)
    .sort()
}

/** A word that picks the whole file leaves nothing to pick by name. */
function wordFor(file) {
  // With the word `sort`, `src/sort.bench.ts` gives an empty word and runs whole, while in
  // `src/list.bench.ts` just the benchmarks with `sort` in their name run.
  return file.includes(word) ? '' : word
}

async function inNode(file) {
  // Slashes become dashes so that bundles lie side by side: `src/a/b.bench.ts` becomes
  // `src-a-b.bench.ts.mjs`.
  const module = await bundle(join(root, file), join(folder, `${file.replaceAll('/', '-')}.mjs`))
  const runner = fork(join(root, 'tools/bench/node-runner.mjs'), [module, wordFor(file)], {
    execArgv: ['--enable-source-maps', '--max-old-space-size=4096'],
  })
  runner.on('message', ({ name, results, error }) => report(name, results, error))
  const code = await new Promise((resolve) => runner.on('close', resolve))
  // A process ended by a signal gives null, which counts as a failure too. Errors of single
  // benchmarks arrive as messages instead.
  if (code !== 0) report(file, undefined, `ended with code ${code}`)
}

async function inChromium(names) {
  const server = await serveModules(
    names,
    `import { measure } from ${JSON.stringify(join(root, 'tools/bench/measure.mjs'))}\nwindow.measure = measure`,
  )
  const browser = await launch()
  try {
    for (const file of names) {
      const tab = await browser.newPage()
      await tab.goto(server.url)
      // Functions can't leave the page, so it hands over the names, and each benchmark is loaded
      // again by path and name where it runs.
      const all = await tab.evaluate(async (path) => Object.keys((await window.loadModule(path)).benchmarks), file)
      for (const name of all.filter((one) => one.includes(wordFor(file)))) {
        try {
          // Playwright sends this function as text and passes one argument: it can't use variables
          // from out here, hence the pair.
          const run = async ([path, key]) => window.measure(await (await window.loadModule(path)).benchmarks[key]())
          report(name, await tab.evaluate(run, [file, name]))
        } catch (error) {
          report(name, undefined, error.message)
        }
      }
      await tab.close()
    }
  } finally {
    await browser.close()
    await server.close()
  }
}

async function onBuiltPage(names) {
  const chosen = []
  for (const file of names) {
    const module = await bundle(join(root, file), join(folder, `${file.replaceAll('/', '-')}.mjs`))
    // Imported into this process, unlike in `inNode`, because these benchmarks drive the browser
    // from here.
    const { benchmarks } = await import(module)
    chosen.push(...Object.entries(benchmarks).filter(([name]) => name.includes(wordFor(file))))
  }
  if (chosen.length === 0) return
  const server = await serveBuiltPage()
  const browser = await launch()
  try {
    for (const [name, benchmark] of chosen) {
      const rounds = []
      try {
        for (let round = 0; round < 5; round++) {
          const context = await browser.newContext()
          // A busy machine makes figures worse, not wrong.
          context.setDefaultTimeout(120_000)
          // Measured anew in each round, right before the benchmark, so that both meet a similar
          // load. A single function has its result under the empty name.
          const reference = (await measure(referenceWork))[''].milliseconds
          rounds.push({ figures: await benchmark(context, server.url), reference })
          await context.close()
        }
        // The first round's names count for the other rounds too. A name that one of them lacks
        // throws and is reported as a failure.
        for (const key of Object.keys(rounds[0].figures)) {
          const values = rounds.map(({ figures }) => figures[key])
          // Sizes don't depend on the machine's speed, so they get no ratio.
          if ('bytes' in values[0]) {
            printLine(`${name}: ${key}`, `${(median(values.map(({ bytes }) => bytes)) / 1024).toFixed(1)} KB`)
          } else {
            const milliseconds = median(values.map((value) => value.milliseconds))
            report(name, { [key]: { milliseconds, reference: median(rounds.map((round) => round.reference)) } })
          }
        }
      } catch (error) {
        report(name, undefined, error.message)
      }
    }
  } finally {
    await browser.close()
    await server.close()
  }
}

function launch() {
  // `findChromium` gives null when it finds none. Undefined lets Playwright take its own browser.
  return chromium.launch({ executablePath: findChromium() ?? undefined })
}

function report(name, results, error) {
  // The count decides the exit code at the end, so failures have to come through here.
  if (error) {
    failed++
    console.log(`${name}: FAILED\n${error}`)
    return
  }
  for (const [key, { milliseconds, reference }] of Object.entries(results)) {
    // 4.5 is printed as 4.500, 45 as 45.0 and 450 as 450. With a reference of 30 ms, 45 ms gives
    // the ratio 1.50.
    const digits = milliseconds < 10 ? 3 : milliseconds < 100 ? 1 : 0
    const ratio = milliseconds / reference
    printLine(key ? `${name}: ${key}` : name, `${milliseconds.toFixed(digits)} ms`, ratio.toPrecision(3))
  }
}

function printLine(name, figure, ratio = '') {
  // The widths are those of the heading printed at the start, so change them together.
  console.log(`${name.padEnd(68)}${figure.padStart(12)}${ratio.padStart(14)}`)
}
