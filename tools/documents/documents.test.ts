/*
 * Checks the comparison by itself, then the whole run of a document through `checkDocument`. For
 * the latter, a small module is written into a temporary folder, and each document there holds a
 * single word that decides how the module behaves: it hangs, fills memory, exits, throws or saves
 * something else. The outcome and reason that come back are compared with what that word should
 * lead to. The folder must exist before the second test starts, since both the module and the
 * documents are read from it.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { firstDifference } from './difference.mjs'
import { checkDocument } from './run.mjs'

// Each row holds before, after and the expected message. An empty list against an empty object has
// no member to name, so the path stays empty and reads "the whole".
test.each([
  [{ a: [1, { b: 'x' }] }, { a: [1, { b: 'x', c: undefined }] }, undefined],
  [{ a: [1, { b: 'x' }] }, { a: [1, { b: 'y' }] }, 'a/1/b: "x" became "y"'],
  [{ a: 1 }, { a: 1, b: 2 }, 'b: nothing became 2'],
  [[1, 2], [1], '1: 2 became nothing'],
  [[], {}, 'the whole: [] became {}'],
  [{ at: NaN, d: new Date(5) }, { at: NaN, d: new Date(5) }, undefined],
  [new Map([['a', 1]]), new Map([['a', 2]]), '0/1: 1 became 2'],
  [new Uint8Array([1, 2]), new Uint8Array([1, 3]), '1: 2 became 3'],
])('%j against %j: %s', (before, after, expected) => {
  expect(firstDifference(before, after)).toBe(expected)
})

/** A kind whose documents say in a word how they behave. */
const behaviour = `
const refuse = (code) => { throw Object.assign(new Error('No.'), { code }) }
export const documents = {
  extensions: ['txt'],
  open(bytes) {
    const word = new TextDecoder().decode(bytes)
    if (word === 'hang') for (;;);
    if (word === 'swell') for (const all = []; ; ) all.push(new Uint8Array(1e7).fill(1))
    if (word === 'die') process.exit(0)
    if (word === 'crash') null.length
    if (word === 'refuse') refuse('Damaged')
    if (word === 'phone') return fetch('http://127.0.0.1:9/')
    return word
  },
  describe: (word) => word,
  save: (word) => new TextEncoder().encode(word === 'lose' ? '' : word),
  checks: { length: (word) => word.length < 6 || refuse('TooLong') },
}`

let folder: string
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'vornhall-documents-'))
  await writeFile(join(folder, 'kind.mjs'), behaviour)
})
// The folder still holds the module and the word files, so it has to be removed with its contents.
afterAll(() => rm(folder, { recursive: true }))

test('every way in which a document can go wrong is told apart', async () => {
  // The word is both file name and content, so it picks the branch in `open`, `save` or `length`.
  // `hostile` also permits a refusal, which lets the same word be tried under both rules.
  const outcome = async (word: string, hostile = false) => {
    await writeFile(join(folder, `${word}.txt`), word)
    const kind = {
      module: pathToFileURL(join(folder, 'kind.mjs')).href,
      index: 0,
      // On a busy machine even a sound document needs seconds.
      limits: { seconds: word === 'hang' ? 2 : 60, megabytes: 160 },
    }
    const document = { name: `${word}.txt`, hostile, mayBeRefused: hostile }
    const result = await checkDocument(kind, folder, document)
    return [word, result.outcome, result.reason]
  }
  // For messages worded by the runtime, of which only a part is compared.
  const reason = (part: string) => expect.stringContaining(part)
  // Results keep the order of the calls, whichever ends first, so rows match by position. "longer"
  // has 6 letters and fails `length`, which wants fewer than 6. "refuse" counts as refused only
  // where that is permitted, while the TypeError of "crash" fails even there.
  expect(
    await Promise.all([
      outcome('sound'),
      outcome('lose'),
      outcome('hang'),
      outcome('swell'),
      outcome('die'),
      outcome('phone'),
      outcome('longer'),
      outcome('refuse'),
      outcome('refuse', true),
      outcome('crash', true),
    ]),
  ).toEqual([
    ['sound', 'saved', undefined],
    ['lose', 'failed', 'changed by saving: the whole: "lose" became ""'],
    ['hang', 'failed', 'longer than 2 seconds'],
    ['swell', 'failed', 'more than 160 MB of memory'],
    ['die', 'failed', 'the process ended with 0'],
    ['phone', 'failed', reason('open:')],
    ['longer', 'failed', 'length: TooLong: No.'],
    ['refuse', 'failed', 'open: Damaged: No.'],
    ['refuse', 'refused', 'open: Damaged: No.'],
    ['crash', 'failed', reason('Cannot read properties of null')],
  ])
})
