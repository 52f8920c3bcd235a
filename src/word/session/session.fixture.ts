/*
 * Builds ready editors for tests, and the positions and commands to drive them with. Positions are
 * a block id and an offset, which insert and caret wrap into commands for the controller that
 * openTexts returns.
 */
import { createBlankDocument, createParagraph, type DocxCommand, paragraphsOf, paragraphText } from '@/word/model'
import { createWordEditorController, type WordEditorController, type WordEditorOptions } from './index'

/** An editor with paragraphs "p1", "p2" and so on. */
export async function openTexts(texts: readonly string[], options: WordEditorOptions = {}) {
  const blocks = texts.map((text, index) => createParagraph(`p${index + 1}`, text))
  // The options are spread last, so a document given there replaces the one made from the texts.
  const controller = createWordEditorController({ document: { ...createBlankDocument('Test'), blocks }, ...options })
  await controller.ready()
  return controller
}

export const textsOf = (controller: WordEditorController) => paragraphsOf(controller.getDocument()).map(paragraphText)

export const at = (blockId: string, offset: number) => ({ blockId, offset })

export const insert = (blockId: string, offset: number, text: string): DocxCommand => ({
  type: 'text.insert',
  at: at(blockId, offset),
  text,
})

export const caret = (blockId: string, offset: number): DocxCommand => ({
  type: 'selection.set',
  selection: { anchor: at(blockId, offset), focus: at(blockId, offset) },
})
