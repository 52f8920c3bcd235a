/*
 * Runs seeded random commands against the kernel and checks that nothing is lost or left behind.
 * The first test replays each command on a second kernel, saves and reopens the result, then
 * undoes all of it. The second makes tracked edits and rejects them, both in the editing kernel
 * and in one that opened the saved file. The seed decides the commands, the actors and, in the
 * first test, which edits are tracked.
 */
import { expect, test } from 'vitest'
import { collectTextSpans, paragraphsOf, paragraphText, type WordDocument } from '@/word/model'
import { openDocument, texts } from './document.fixture'
import { anyCommand, random, start } from './random-command.fixture'
import { WordKernel } from './word-kernel'

test.each(Array.from({ length: 40 }, (_, seed) => seed))(
  'random edits %i: replayed, saved and undone without a trace',
  (seed) => {
    const pick = random(seed * 7919 + 1)
    const [kernel, peer] = [openDocument(start), openDocument(start)]
    // Kept for the last check, which compares by identity: undoing must bring back this very
    // array, not an equal one.
    const { blocks } = kernel.document
    let steps = 0
    for (let step = 0; step < 20; step++) {
      const command = anyCommand(kernel.document, pick)
      const members = {
        commands: [command],
        actor: pick(2) ? 'Ann' : 'Bob',
        timestamp: 1_700_000_000_000 + step * 20_000,
      }
      const before = kernel.document
      const { receipt, intents } = kernel.execute({ ...members, intents: [{ tracked: pick(3) === 0 }] })
      expect(receipt.error, JSON.stringify(command)).toBeUndefined()
      // The peer gets the intents that the first kernel returned, not the ones it was given, and
      // must arrive at an equal document.
      peer.execute({ ...members, intents })
      expect(peer.document).toEqual(kernel.document)
      // A command may leave the document as it was. Only real changes are counted, so that the
      // undo below goes back exactly to the start.
      if (kernel.document !== before) steps++
    }
    const saved = new WordKernel()
    saved.open(kernel.save())
    expect(texts(saved)).toEqual(texts(kernel))
    const marks = (one: WordKernel) =>
      paragraphsOf(one.document).map((paragraph) => [paragraphText(paragraph), paragraph.markRevision?.type])
    expect(marks(saved)).toEqual(marks(kernel))
    if (steps > 0) kernel.operations.navigate!({ undo: true, count: steps, projection: true, projectionDelta: true })
    expect(kernel.document.blocks).toBe(blocks)
  },
)

/**
 * Widths may be numbers or strings and are compared in whole units, so 99.6 and "100" agree. A
 * missing width stays undefined.
 */
const wholePoints = (width: string | number | undefined) => width && Math.round(parseFloat(String(width)))

/** What people see of a document, however its text is cut into runs. */
const looks = (document: WordDocument) => [
  paragraphsOf(document).map(({ children, format, styleId, listId }) => [
    { format, styleId, listId },
    collectTextSpans(children, 0, [], true).flatMap((run) => Array.from(run.text, (letter) => [letter, run.format])),
  ]),
  document.blocks.map((block) => {
    if (block.type !== 'table') return block.type
    const rows = block.rows.map(({ cells }) => cells.map(({ width }) => wholePoints(width)))
    return [wholePoints(block.width), block.columns?.map(({ width }) => wholePoints(width)), rows]
  }),
  document.sections,
]

test.each(Array.from({ length: 30 }, (_, seed) => seed))(
  'random tracked edits %i: rejected without a trace, also by whoever opens the file',
  (seed) => {
    const pick = random(seed * 104_729 + 1)
    const kernel = openDocument(start)
    const before = looks(kernel.document)
    for (let step = 0; step < 5; step++) {
      const command = anyCommand(kernel.document, pick)
      // The command is skipped after it was drawn, so a run may make fewer than five edits.
      if (/^(?:comment|footnote|revision)/.test(command.type)) continue
      const actor = pick(2) ? 'Ann' : 'Bob'
      kernel.execute({ commands: [command], actor, timestamp: step * 20_000, intents: [{ tracked: true }] })
    }
    const saved = new WordKernel()
    saved.open(kernel.save())
    for (const one of [kernel, saved]) {
      // No revision ids are named, and Bob's one command is expected to undo Ann's edits as well.
      one.execute({ commands: [{ type: 'revision.reject' }], actor: 'Bob', timestamp: 90_000 })
      expect(looks(one.document)).toEqual(before)
    }
  },
)
