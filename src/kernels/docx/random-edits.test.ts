import { expect, test } from 'vitest'
import { paragraphsOf, paragraphText } from '@/word/model'
import { openDocument, texts } from './document.fixture'
import { anyCommand, random, start } from './random-command.fixture'
import { WordKernel } from './word-kernel'

test.each(Array.from({ length: 40 }, (_, seed) => seed))(
  'random edits %i: replayed, saved and undone without a trace',
  (seed) => {
    const pick = random(seed * 7919 + 1)
    const [kernel, peer] = [openDocument(start), openDocument(start)]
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
      peer.execute({ ...members, intents })
      expect(peer.document).toEqual(kernel.document)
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
