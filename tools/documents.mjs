// npm run documents -- FOLDER [WORD...] [--effort=N] [--opinion] [--shorten]
// Proves every part of the suite on the real documents below a folder: each is opened, saved
// unchanged and opened again, and must hold the same. Words pick documents or parts by name.
// Edits are tried at so many places and by so many seeds that a run stays short: --effort=N tries N times as much.
// --opinion also asks LibreOffice, which must read the same text in the saved file as in the
// original. --shorten drops from the list of known failures what no longer fails.
import { availableParallelism } from 'node:os'
import { resolve } from 'node:path'
import { readKnownFailures, shortenKnownFailures } from './documents/known-failures.mjs'
import { listDocuments } from './documents/manifest.mjs'
import { buildKernels, loadKinds } from './documents/modules.mjs'
import { checkDocument } from './documents/run.mjs'
import { installSecondOpinion } from './documents/second-opinion.mjs'

const words = process.argv.slice(2).filter((word) => !word.startsWith('--'))
const folder = words.shift()
if (!folder) stop('Which folder? npm run documents -- FOLDER [WORD...] [--effort=N] [--opinion] [--shorten]')

const effort = Number(process.argv.find((word) => word.startsWith('--effort='))?.slice(9) ?? 1)
const secondOpinion = process.argv.includes('--opinion')
if (secondOpinion) installSecondOpinion()

const documents = await listDocuments(resolve(folder))
if (documents.length === 0) stop(`${folder} holds no documents.`)

const { kinds, folder: cache, remove } = await loadKinds(words)
const known = await readKnownFailures()
const failures = []
const mended = new Set()
const table = new Map()
/** Seconds of each document with each part. */
const durations = []
const start = performance.now()
let kernels = {}

try {
  for (const { name, error } of kinds) if (error) fail(name, `${error.message}\n${error.stack}`)
  const tasks = documents.flatMap((document) => {
    const able = kinds.filter((kind) => kind.extensions.includes(document.extension))
    if (able.length === 0 && words.length === 0) count(document.extension, '', 'unread')
    return able
      .filter((kind) => words.every((word) => `${kind.name} ${document.name}`.includes(word)))
      .map((kind) => ({ kind, document }))
  })
  const names = new Set(tasks.flatMap(({ kind }) => kind.kernels))
  kernels = names.size > 0 ? await buildKernels([...names], cache) : {}
  // The long ones first, so that none is left over at the end.
  tasks.sort((a, b) => b.document.size - a.document.size)
  await Promise.all(Array.from({ length: availableParallelism() }, () => work(tasks)))
} finally {
  await remove()
}
report()
if (mended.size > 0 && process.argv.includes('--shorten')) await shortenKnownFailures(mended)
process.exitCode = failures.length > 0 ? 1 : 0

async function work(tasks) {
  for (let task = tasks.shift(); task; task = tasks.shift()) {
    const { kind, document } = task
    const begun = performance.now()
    const result = await checkDocument(kind, resolve(folder), { ...document, secondOpinion, effort }, kernels)
    durations.push([(performance.now() - begun) / 1000, `${document.name} (${kind.name})`])
    const key = `${kind.name}\t${document.name}`
    const isKnown = known.has(key)
    const failed = result.outcome === 'failed'
    if (isKnown && !failed) mended.add(key)
    count(document.extension, kind.name, failed && isKnown ? 'known' : result.outcome)
    const times = Object.entries(result.times).map(([step, time]) => `${step} ${Math.round(time)} ms`)
    const line = [
      (failed ? (isKnown ? 'known' : 'FAILED') : result.outcome).padEnd(8),
      `${Math.round(result.megabytes)} MB`.padStart(8),
      ` ${document.name} (${kind.name})`,
      times.length > 0 ? `: ${times.join(', ')}` : '',
      result.reason ? `\n${' '.repeat(18)}${result.reason}` : '',
      failed && !isKnown && result.stack ? `\n${result.stack}` : '',
    ]
    console.log(line.join(''))
    if (failed && !isKnown) fail(`${document.name} (${kind.name})`, result.reason)
  }
}

function fail(what, reason) {
  failures.push(`${what}\n    ${reason}`)
}

function count(extension, kind, outcome) {
  const key = `${extension}\t${kind}`
  const row = table.get(key) ?? {}
  row[outcome] = (row[outcome] ?? 0) + 1
  table.set(key, row)
}

function report() {
  const outcomes = ['saved', 'opened', 'refused', 'known', 'failed', 'unread']
  const row = (cells) => console.log(cells.map((cell, index) => String(cell).padEnd(index === 1 ? 22 : 9)).join(''))
  console.log()
  row(['format', 'part', ...outcomes])
  for (const [key, counts] of [...table].sort(([a], [b]) => (a < b ? -1 : 1))) {
    row([...key.split('\t'), ...outcomes.map((outcome) => counts[outcome] ?? '')])
  }
  console.log(`\n${documents.length} documents, ${Math.round((performance.now() - start) / 1000)} s`)
  const slowest = durations.sort(([a], [b]) => b - a).slice(0, 10)
  console.log(`\nThe slowest:\n  ${slowest.map(([seconds, name]) => `${Math.round(seconds)} s ${name}`).join('\n  ')}`)
  if (mended.size > 0) {
    console.log(`\nNo longer failing, drop them from the list with --shorten:\n  ${[...mended].join('\n  ')}`)
  }
  if (failures.length > 0) console.log(`\n${failures.length} failed:\n  ${failures.join('\n  ')}`)
}

function stop(message) {
  console.error(message)
  process.exit(1)
}
