/*
 * Runs the presentation editor's own commands without its components, so that a driver can type,
 * cut, paste, undo and save in a file and compare the outcome. `open` builds the deck, selection,
 * texts and clipboard in one effect scope, loads the bytes and returns functions that all work on
 * this one deck. What counts as a change is told by the deck's revision before and after a step. A
 * piece has to be selected before `cut`, and `paste` reads what `cut` left in the shared transfer.
 * `close` comes last, as it ends the scope.
 */
import { effectScope, shallowRef } from 'vue'
import { randomAction } from '@/kernels/pptx/random-action.fixture'
import { isEqual } from '@/schema'
import {
  describer,
  type Hands,
  inAnyOrder,
  keptByHands,
  type Piece,
  type TextPlace,
} from '../../../tools/documents/hands'
import { onlyTransfer } from '../../../tools/documents/transfer'
import { isInheritedProjection, type PptxElement, type PptxSlide, paragraphText } from '../model'
import { useArrangeCommands } from './commands/arrange-commands'
import { groundOf, useDeckClipboard } from './commands/clipboard'
import type { ContentImport } from './commands/content-import'
import { useInsertCommands } from './commands/insert-commands'
import type { SlideCommands } from './commands/slide-commands'
import { useDeckBinding } from './deck-binding'
import { groupOf, isLocked, useDeckSelection } from './deck-selection'
import type { TextEditing } from './text/text-editing'
import { textsOf, useDeckTexts } from './text/typed-texts'

/** Names of the session and of the file. */
const OWN = new Set(
  (
    'id path sourcePath relId layoutPath creationId copyOf slideId elementId commentId zIndex shapeId editorGroupId ' +
    'properties formatScheme sourceId sourceElementId sourceTransform sourceShapeOwner groupPath idx size connector notesSlide'
  ).split(' '),
)
/** Where something lies: what is pasted lands beside its old place, on top of all others. */
const PLACE = new Set(['x', 'y', 'x1', 'y1', 'x2', 'y2'])

const nothing = () => undefined

/**
 * Gives undefined for a presentation that opens but can't be edited, and throws what the deck
 * reported if loading failed.
 */
async function open(bytes: Uint8Array<ArrayBuffer>, { name }: { readonly name: string }): Promise<Hands | undefined> {
  // No component owns the composables here, so the scope collects their effects and lets `close`
  // stop them together.
  const scope = effectScope()
  let failure: Error | undefined
  const editor = scope.run(() => {
    const deck = useDeckBinding({
      isReadOnly: () => false,
      fileName: () => name,
      kernelModuleUrl: nothing,
      collaborationState: nothing,
      actorId: nothing,
      describeFailure: (error) => (error as Error).message,
      beforeChange: nothing,
      onLoaded: nothing,
      onChange: nothing,
      // The deck reports a failure here instead of relying on a rejection, so it is kept and
      // thrown once `deck.open` has settled.
      onError: (error) => void (failure = error),
      onProgress: nothing,
    })
    const selection = useDeckSelection(deck, nothing)
    const typed = useDeckTexts(deck)
    const arrange = useArrangeCommands(deck, selection)
    const insert = useInsertCommands(deck, selection, nothing, {
      category: String,
      series: String,
      sample: () => ({ title: '', actual: '', plan: '', quarters: [] }),
    })
    // Nobody types in a text while something else is cut.
    const text = { place: shallowRef(), end: nothing } as unknown as TextEditing
    const refuse = (problem: Error) => {
      throw problem
    }
    // These two have no methods: a path through the clipboard that calls one fails with a
    // TypeError.
    const slides = {} as SlideCommands
    const imports = {} as ContentImport
    const clipboard = useDeckClipboard(deck, selection, text, insert, arrange, slides, imports, nothing, refuse)
    return { deck, selection, typed, arrange, clipboard }
  })!
  const { deck, selection, typed, arrange, clipboard } = editor
  await deck.open(new Blob([bytes]))
  if (failure) throw failure
  if (!deck.isEditable.value) return undefined
  const slides = () => deck.document.value!.slides
  // Shared by `cut` and `paste`, and thus the only way from one to the other.
  const transfer = onlyTransfer()

  const { describe, join } = describer({
    own: OWN,
    // Elements have a type, so one that holds text is not taken for a piece of text itself.
    isPiece: ({ text, type }) => text !== undefined && type === undefined,
    simplified: (record) => (record.type === 'ctrTitle' ? { ...record, type: 'title' } : record),
  })
  // Leaves out the coordinates at the top of the element's description alone. Width and height
  // stay, so a paste that changes the size still shows.
  const withoutPlace = (element: PptxElement) =>
    Object.fromEntries(Object.entries(describe(element) as object).filter(([key]) => !PLACE.has(key)))
  // Describing a slide is kept per slide object. This relies on a change bringing a new object: a
  // slide changed in place would keep its old description.
  const contents = new WeakMap<PptxSlide, unknown>()
  const contentOf = (slide: PptxSlide) => {
    let content = contents.get(slide)
    if (!content) {
      const { elements, animations, ...rest } = slide
      // What is cut and pasted lies on top of the others, and is drawn last.
      const shown = inAnyOrder(elements.map(withoutPlace))
      // Animations count by their number alone, so replacing one by another makes no difference
      // here.
      content = { ...(describe(rest) as object), animations: animations?.length ?? 0, elements: shown }
      contents.set(slide, content)
    }
    return content
  }

  // Text is read afresh for each step, so offsets refer to what the deck holds at that moment, not
  // to what it held when the places were listed.
  const place = (
    facts: Pick<TextPlace, 'kind' | 'name' | 'part'>,
    at: Parameters<typeof typed.write>[0],
  ): TextPlace => {
    const text = () => typed.current(at) ?? ''
    const write = (next: string) => {
      // A write can be accepted and still change nothing, so success needs a new revision too.
      const before = deck.revision.value
      return typed.write(at, next) && deck.revision.value !== before
    }
    return {
      ...facts,
      text,
      // With "abcd", offset 2 and the letter "x", this writes "abxcd".
      type: (offset, letter) => write(text().slice(0, offset) + letter + text().slice(offset)),
      // Takes the letter before the offset, as Backspace does: offset 2 turns "abcd" into "acd".
      // The offset has to be 1 or more.
      takeOut: (offset) => write(text().slice(0, offset - 1) + text().slice(offset)),
      rewrite: write,
    }
  }

  // A coarser view than `contentOf`: texts, places and sizes, the number of animations, and notes.
  // Tables are told by the words in their cells, without place or size.
  const outline = ({ elements, animations = [], notes = [] }: PptxSlide) => [
    elements.map((element) => [
      element.type === 'text' ? element.paragraphs.map(paragraphText).join('\n') : '',
      element.type === 'table' && element.rows.map(({ cells }) => cells.map((cell) => cell.text.map(paragraphText))),
      ...(element.type === 'table' ? [] : [element.x, element.y, element.width, element.height]),
    ]),
    animations.length,
    notes.map(paragraphText),
  ]

  return {
    saved: () => slides().map(outline),
    content: () => ({ slides: slides().map(contentOf), size: deck.document.value!.slideSize }),
    join,
    state: () => deck.document.value,
    places: () =>
      slides().flatMap((slide, index): TextPlace[] => {
        // Matches the part of this slide, and also the notes, charts and diagrams of any slide.
        const part = new RegExp(`${slide.path}$|notesSlides/|charts|diagrams`)
        const slideId = slide.id
        const on = `slide ${index + 1}`
        return [
          ...slide.elements.flatMap((element): TextPlace[] => {
            if (isInheritedProjection(element)) return []
            const at = { slideId, elementId: element.id }
            if (element.type === 'text' && !element.locks?.noTextEdit) {
              const text = textsOf(element.paragraphs).join(' ')
              // Nobody writes inside a field, such as the slide's number.
              const hasField = element.paragraphs.some(({ runs }) =>
                runs.some((run) => 'field' in run || 'fieldType' in run),
              )
              // Empty texts are no place to type in. The name shows up to 40 characters, for
              // reports rather than for finding the element.
              return text && !hasField ? [place({ kind: 'text', name: `${on}: ${text.slice(0, 40)}`, part }, at)] : []
            }
            if (element.type !== 'table') return []
            return element.rows.flatMap(({ cells }, row) =>
              cells.flatMap((cell, column) => {
                const text = cell.text.map(paragraphText).join(' ')
                const name = `${on}: ${text.slice(0, 40)}`
                // Merged cells are passed over but still counted: if the cell at 1 is merged, the
                // next one keeps column 2, which is what the write needs.
                return text && !cell.merged
                  ? [place({ kind: 'cell', name, part }, { ...at, cell: { row, column } })]
                  : []
              }),
            )
          }),
          ...(slide.notes?.some((line) => paragraphText(line))
            ? [place({ kind: 'notes', name: on, part }, { slideId })]
            : []),
        ]
      }),
    // Offers what can be cut. `elsewhere` finds the first other slide with an equal ground, and
    // gives undefined if there is none or the piece is a placeholder.
    pieces: () =>
      slides().flatMap((slide, index) =>
        slide.elements.flatMap((element): Piece[] => {
          if (isInheritedProjection(element) || isLocked(element) || element.locks?.noSelection) return []
          // The quotes are part of the search, so that the id 1 isn't found within 12.
          const isAnimated = slide.animations?.some((one) => JSON.stringify(one).includes(`"${element.id}"`))
          const kind = [
            groupOf(element) ? 'a group with' : '',
            isAnimated ? 'an animated' : '',
            element.type === 'text' && element.placeholder ? `placeholder ${element.placeholder.type}` : element.type,
          ]
          return [
            {
              kind: kind.filter(Boolean).join(' '),
              name: `${element.name ?? ''} on slide ${index + 1}`,
              // Tells whether the selection took the element, since it may end up empty.
              select() {
                selection.selectSlide(slide.id)
                selection.select([element.id])
                return selection.elementIds.value.length > 0
              },
              // The other slide has a title of its own. On another ground, letters may turn dark or light.
              elsewhere: () =>
                element.placeholder
                  ? undefined
                  : slides().find((one) => one.id !== slide.id && isEqual(groundOf(one), groundOf(slide)))?.id,
            },
          ]
        }),
      ),
    // Copies first and takes out after: when nothing could be copied, the deck stays untouched and
    // the answer is false.
    cut() {
      const before = deck.revision.value
      if (!clipboard.copyTo(transfer.data, 'elements')) return false
      arrange.takeOut()
      return deck.revision.value !== before
    },
    async paste() {
      if (!(await clipboard.pasteFrom(transfer.data))) throw new Error(`nothing was pasted: ${deck.message.value}`)
    },
    selectPasted: nothing,
    caret: () => selection.slide.value!.id,
    setCaret: (slideId) => selection.selectSlide(slideId as string),
    // Gives the type of the action that was run, or false if the deck refused it.
    edit(roll) {
      const action = randomAction(deck.document.value!, roll)
      return deck.run([action]) && action.type
    },
    // False both when there is nothing to undo and when the deck gives no result.
    undo: () => deck.session.value!.canUndo && deck.undo() !== undefined,
    redo: () => deck.session.value!.canRedo && deck.redo() !== undefined,
    save: () => deck.session.value!.saveBytes().bytes,
    close: () => scope.stop(),
  }
}

export const documents = keptByHands({ extensions: ['pptx', 'pptm'], kernels: ['pptx-kernel'], open })
