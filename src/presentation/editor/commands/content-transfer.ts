/*
 * Lets connected applications copy from the open presentation and paste into it, by way of the
 * deck's clipboard. Copying packs what the clipboard gives for the selection, with a picture if
 * elements are selected. For pasting, focus remembers the target and turns to its slide, paste
 * hands the content to the clipboard, and place then moves what is selected. The remembered target
 * is shared between these steps, so focus has to come before paste.
 */
import { nextTick } from 'vue'
import type { AiCommandInput, AiTransferAdapter } from '@/core/ai'
import { frameOf, outerBox, selectionBounds } from '@/graphics/shapes'
import { createElementTransferAdapter } from '@/ui/canvas'
import { unlessSomebodyTypes } from '@/ui/document'
import type { DeckBinding } from '../deck-binding'
import type { DeckSelection } from '../deck-selection'
import type { TextEditing } from '../text/text-editing'
import { CLIPBOARD_FORMATS, type DeckClipboard } from './clipboard'

interface Target extends AiCommandInput {
  readonly slideId?: string
  readonly x?: number
  readonly y?: number
}

/** What connected applications take from one document into another: the selection, as copying gives it. */
export function createDeckTransferAdapter(
  deck: DeckBinding,
  selection: DeckSelection,
  clipboard: DeckClipboard,
  text: Pick<TextEditing, 'place' | 'range' | 'begin'>,
  /** A picture of the selected elements, for documents that can't take them over. */
  draw: () => Promise<Blob>,
): AiTransferAdapter<AiCommandInput> {
  let target: Target | undefined

  /** Pasted things stand where they stood; applications may want them elsewhere. */
  function place({ x, y }: Target) {
    const bounds = selectionBounds(selection.elements.value.map((element) => outerBox(frameOf(element))))
    const slideId = selection.slide.value?.id
    if (!bounds || slideId === undefined || (x === undefined && y === undefined)) return
    // An axis that isn't given stays as it is: with bounds at 100, 50 and only x given as 300, dx
    // is 200 and dy is 0. All elements move by the same distance and keep their arrangement.
    const [dx, dy] = [(x ?? bounds.x) - bounds.x, (y ?? bounds.y) - bounds.y]
    deck.run([{ type: 'nudgeSelection', slideId, elementIds: selection.elementIds.value, dx, dy }])
  }

  return createElementTransferAdapter<Target>({
    accept: () => [...CLIPBOARD_FORMATS, 'image/png', 'image/jpeg', 'image/gif', 'text/html', 'text/plain'],
    capture() {
      const { length } = selection.elementIds.value
      const content = clipboard.content(length ? 'elements' : 'slides')
      if (!content) return undefined
      const { html, ...others } = content
      // HTML goes along only if the plain text isn't blank. The picture is handed over as a
      // promise, so capture doesn't wait for it to be drawn.
      const formats = {
        ...others,
        ...(content.plainText.trim() && html && { html }),
        ...(length > 0 && { binaryFormats: [{ mime: 'image/png', data: draw() }] }),
      }
      const number = selection.slideIndex.value + 1
      const summary = length ? `${length} elements from slide ${number}` : `${selection.slideIds.value.length} slides`
      return { formats, summary }
    },
    readOnly: () => !deck.isEditable.value,
    captureOperation({ slideId = selection.slide.value?.id }) {
      const { value: session } = deck.session
      const isThere = () => deck.document.value?.slides.some(({ id }) => id === slideId)
      // Compared with what was there at the start: another session, a lost right to edit or a
      // deleted slide ends the operation. Without a document isThere gives undefined, hence the
      // comparison with true.
      return () => deck.session.value === session && deck.isEditable.value && isThere() === true
    },
    keepPlace() {
      const { slideId, elementIds } = selection.record.value
      const [{ value: place }, { value: range }] = [text.place, text.range]
      // The place was read before anything moved. The slide has to come before its elements, and
      // typing begins only after Vue has applied the new selection.
      return async () => {
        if (slideId === undefined) return
        selection.selectSlide(slideId)
        selection.select(elementIds)
        await nextTick()
        // What they type next goes on there.
        if (place && range) text.begin(place, range)
      }
    },
    focus: unlessSomebodyTypes((given) => {
      target = given
      // An unknown slide, or none, leaves the current one shown; x and y still count.
      const slide = deck.document.value?.slides.find(({ id }) => id === given.slideId)
      if (slide) selection.selectSlide(slide.id)
    }, 'inserted'),
    elementIds: () => deck.document.value?.slides.flatMap(({ elements }) => elements.map(({ id }) => id)) ?? [],
    async paste(content) {
      // A changed number of slides tells that slides came, say 5 before and 7 after. Then their
      // ids are answered and nothing is moved.
      const count = deck.document.value?.slides.length
      if (!(await clipboard.take(content))) return { inserted: false, ...(deck.message.value && { reason: deck.message.value }) } // prettier-ignore
      if (deck.document.value?.slides.length !== count) return { inserted: true, slideIds: selection.slideIds.value }
      // Moves whatever is selected now, so it relies on the paste having selected the new
      // elements.
      place(target!)
      return { inserted: true, createdIds: selection.elementIds.value }
    },
    messages: {
      readOnly: 'The presentation is read-only.',
      retired: 'The presentation operation was retired.',
      declined: 'The slide declined the transferred content at this location.',
    },
  }) as AiTransferAdapter<AiCommandInput>
}
