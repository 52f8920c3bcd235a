/*
 * Runs an example of each write command against one document: write, save, reopen, compare the
 * texts, undo. Because each step is undone before the next, all examples start from the same
 * content and their order doesn't carry changes along.
 */
import { expect, test } from 'vitest'
import { paragraphsOf, paragraphText } from '@/word/model'
import { WordEditorController } from '../session'
import { openForAi } from './ai.fixture'
import { examplesOf, OTHERS, TEXTS } from './examples.fixture'

const PICTURE = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

test('each command changes the document, survives saving, and can be undone', async () => {
  const document = await openForAi(TEXTS)
  const { write, read, controller, ai } = document
  const bytes = Uint8Array.from(atob(PICTURE), (letter) => letter.charCodeAt(0))
  // Comes before examplesOf, which needs the id of a registered picture for its commands.
  const { id: assetId } = await controller.registerMediaAsset(new Blob([bytes], { type: 'image/png' }))
  const { examples, made } = await examplesOf(document, (number) => `p${number}`, assetId)
  expect(JSON.stringify(await read({ type: 'manifest.get' })).length, 'the list of commands fits').toBeLessThan(28_000)
  const textOf = (editor: WordEditorController) =>
    paragraphsOf(editor.getDocument())
      .filter(({ sectionBreakCarrier }) => !sectionBreakCarrier)
      .map(paragraphText)
  // Whole blocks are compared as JSON, so an undo that restores the text but not a format fails as
  // well.
  const before = JSON.stringify(controller.getDocument().blocks)
  for (const command of examples) {
    expect(await write(command), command.type).not.toHaveProperty('noop')
    const saved = await controller.preview()
    const reopened = new WordEditorController({})
    await reopened.loadView(new Uint8Array(await saved.arrayBuffer()))
    expect(textOf(reopened), command.type).toEqual(textOf(controller))
    reopened.dispose()
    controller.undo()
    expect(JSON.stringify(controller.getDocument().blocks), command.type).toBe(before)
  }
  const tried = new Set([...examples.map(({ type }) => type), ...made, ...OTHERS.split(' ')])
  const offered = ai.getCommandManifest().commands.filter(({ effect }) => effect === 'write')
  // Comparing a list of leftovers with an empty one makes a failure print the types without an
  // example. A new write command has to be in the examples, in made or in OTHERS.
  expect(offered.map(({ type }) => type).filter((type) => !tried.has(type))).toEqual([])
})
