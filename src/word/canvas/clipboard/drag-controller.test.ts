/*
 * Drags text through a real WordEditorController without a browser and reads the paragraphs back.
 * The drag helper takes the controller's present document, feeds one faked event to onDragStart
 * and then to onDrop, and passes the resulting commands to transact. Because nothing here calls
 * onDragOver, the ranges port may stay empty. Each test opens its own document, so no text passes
 * from one to the next.
 */
import { beforeAll, expect, test, vi } from 'vitest'
import {
  createBlankDocument,
  createParagraph,
  type ParagraphBlock,
  paragraphsOf,
  paragraphText,
  type TextRange,
  type WordDocument,
  type WordPosition,
} from '@/word/model'
import { WordEditorController } from '@/word/session'
import type { WordCanvasProps } from '../canvas-props'
import { createChosenParagraph } from '../selection/chosen-paragraph'
import { createDragController } from './drag-controller'

beforeAll(() => {
  // The drag controller asks whether the event's target is an Element, which would throw where no
  // such global exists. The event here has no target, so an empty class is enough.
  vi.stubGlobal('Element', class {})
  return () => vi.unstubAllGlobals()
})

const at = (blockId: string, offset: number): WordPosition => ({ blockId, offset })

/** Drags the text of a range to another place. */
function drag(controller: WordEditorController, range: TextRange, to: WordPosition): void {
  const props = { document: controller.getDocument(), selection: { kind: 'text', ...range }, mode: 'edit' }
  const { onDragStart, onDrop } = createDragController({
    props: props as WordCanvasProps,
    emit: () => {},
    chosenParagraph: createChosenParagraph(),
    ranges: {} as never,
    takesPictures: () => false,
    positionAt: () => to,
    showPlace: () => {},
    write: (commands) => void controller.transact(commands),
  })
  // Without altKey or ctrlKey the drop counts as a move, so the dragged text must also leave its
  // old place.
  const event = { dataTransfer: { setData: () => {} }, preventDefault: () => {} } as unknown as DragEvent
  onDragStart(event)
  onDrop(event)
}

async function open(blocks: readonly ParagraphBlock[], facts: Partial<WordDocument> = {}) {
  const controller = new WordEditorController({ document: { ...createBlankDocument(''), ...facts, blocks } })
  await controller.ready()
  return { controller, texts: () => paragraphsOf(controller.getDocument()).map(paragraphText) }
}

test.each([1, 2])(
  'the last paragraphs of a text stay such where they are dragged to, in %i columns',
  async (columnCount) => {
    const blocks = ['one', 'two', 'three'].map((text) => createParagraph(text, text))
    const { controller, texts } = await open(blocks)
    let focus = at('three', 5)
    if (columnCount > 1) {
      controller.execute({ type: 'section.insert', afterBlockId: 'three', sectionType: 'continuous' })
      const sectionId = controller.getDocument().sections[0]!.id
      controller.execute({ type: 'section.format', sectionId, format: { columnCount } })
      // To the document's end, by keys.
      focus = at(controller.getDocument().blocks.at(-1)!.id, 0)
    }
    drag(controller, { anchor: at('two', 0), focus }, at('one', 0))
    expect(texts().slice(0, 3)).toEqual(['two', 'three', 'one'])
    // The numbers agree only because the second case inserts a section: one column leaves one
    // section, two columns come with two.
    expect(controller.getDocument().sections).toHaveLength(columnCount)
  },
)

// 'My ' takes the offsets 0 to 3 and 'What?' 3 to 8, so the drop at 5 lands inside the question.
// Two paragraphs become one answer with a line break, and an empty paragraph stays where they
// were.
test.each([
  ['a word', at('two', 3), ['My two', 'eggs', 'end']],
  ['paragraphs', at('end', 3), ['My two eggs\nend', '']],
])('%s dropped on the question of a field for formatted text answers it', async (_, focus, expected) => {
  const text = (id: string, words: string) => ({ id, type: 'text', text: words, format: {} }) as const
  const question = {
    id: 'group',
    type: 'inlineGroup',
    contentControlId: 'field',
    children: [text('t', 'What?')],
  } as const
  const form = { ...createParagraph('form'), children: [text('label', 'My '), question] }
  const place = { inlineNodeId: 'group', blockIds: ['form'], rootBlockIds: ['form'] }
  const { controller, texts } = await open([form, createParagraph('two', 'two eggs'), createParagraph('end', 'end')], {
    contentControls: [{ id: 'field', ...place, importedShowingPlaceholder: true }],
  })
  drag(controller, { anchor: at('two', 0), focus }, at('form', 5))
  expect(texts()).toEqual(expected)
  expect(controller.getDocument().contentControls[0]).not.toHaveProperty('importedShowingPlaceholder')
})
