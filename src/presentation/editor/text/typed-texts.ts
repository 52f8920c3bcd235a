import { computed, type ComputedRef, onScopeDispose, ref, shallowRef } from 'vue'
import { isEqual } from '@/schema'
import { type EditorAction, paragraphText, type PptxElement, type PptxParagraph } from '../../model'
import type { DeckBinding } from '../deck-binding'
import { wholeText } from './text-dom'
import { mergeTexts } from './text-merge'

export interface TextPlace {
  readonly slideId: string
  readonly elementId: string
  /** In a table. */
  readonly cell?: { readonly row: number; readonly column: number }
}

/** What the speaker says to a slide. */
export interface NotesPlace {
  readonly slideId: string
}

/** A text that somebody is typing into, in whatever field. */
export interface LiveText {
  readonly place: TextPlace | NotesPlace
  /**
   * The deck's text as far as the field follows it. In what the field differs, that was typed; in what the deck differs,
   * that is still to be shown.
   */
  base: string
  /** What stands in the field. */
  text(): string
  /** Writes that into the deck, if it can be written now. */
  flush(): void
}

/** What became of the whole text at a place. */
interface TypedText {
  readonly place: LiveText['place']
  readonly from: string
  readonly to: string
}

export interface WriteOptions {
  /** Further actions of the same step. */
  readonly more?: readonly EditorAction[]
  readonly continuesLast?: boolean
  /** The field doesn't show it yet. */
  readonly isAhead?: boolean
}

interface SentText extends TypedText {
  /** The field's base has it. */
  readonly isShown: boolean
}

/**
 * Typed texts on their way into a deck, which others may be changing. A change that is refused, or taken out again because
 * others were at work there, goes back to the field that still shows it, or waits here until there is room for it.
 */
export interface TypedTexts {
  /** To be closed by the function that this gives. What isn't written by then is written when it can be. */
  follow(live: LiveText): () => void
  /** What the deck has now, when it is known what others have taken out of it. Nothing when the place is gone. */
  current(place: LiveText['place']): string | undefined
  /** One step that puts `text` in place of what the deck has there. False when it was refused. */
  write(live: LiveText, text: string, options?: WriteOptions): boolean
  /** To be told whenever the field has followed the deck. */
  noteShown(live: LiveText): void
  /** The notes of a slide with what still waits to be written, which is the field's from now on. */
  reclaim(place: NotesPlace): string
  /** Offers text again that others keep out. */
  offerLater(): void
  /** A text is on its way into the deck that was put together from what the deck has: nothing may come between. */
  readonly isWriting: boolean
  /** A change that was in the deck has been taken out again. */
  takeBack(transactionId: string): void
  /** While others hold the slide, typed text is kept here and written to the presentation when they pause. */
  readonly isWaiting: ComputedRef<boolean>
}

/** How often text is offered again that others keep out. */
const RETRY = 1000
/** Changes that may still be taken out again. */
const MOST_SENT = 200

export const textsOf = (paragraphs: readonly PptxParagraph[]) =>
  paragraphs.length ? paragraphs.map(paragraphText) : ['']

/** The paragraphs at a place, if people may change them. */
export function paragraphsAt(
  element: PptxElement | undefined,
  cell: TextPlace['cell'],
): readonly PptxParagraph[] | undefined {
  if (element?.type === 'text' && !cell) return element.locks?.noTextEdit ? undefined : element.paragraphs
  if (element?.type === 'table' && cell) return element.rows[cell.row]?.cells[cell.column]?.text
  return undefined
}

function textAction(place: LiveText['place'], text: string): EditorAction {
  const { slideId } = place
  if (!('elementId' in place)) return { type: 'updateSpeakerNotes', slideId, text }
  const { elementId, cell } = place
  if (!cell) return { type: 'rewriteSlideText', slideId, elementId, text }
  return { type: 'updateTableCell', slideId, elementId, rowIndex: cell.row, columnIndex: cell.column, text }
}

export function useTypedTexts(deck: DeckBinding): TypedTexts {
  const followed = new Set<LiveText>()
  const sent = new Map<string, SentText>()
  /** Text whose field is gone. */
  const waiting = shallowRef<readonly TypedText[]>([])
  const isHeldBack = ref(false)
  let isWriting = false
  let retry: ReturnType<typeof setTimeout> | undefined

  const sharing = () => deck.session.value?.coauthoring
  const isFree = ({ slideId }: LiveText['place']) => !sharing()?.isPreparing() && !sharing()?.isTaken(slideId)

  function textAt(place: LiveText['place']): string | undefined {
    const slide = deck.document.value?.slides.find(({ id }) => id === place.slideId)
    if (!('elementId' in place)) return slide && (slide.notes ?? []).map(paragraphText).join('\n')
    const found = paragraphsAt(
      slide?.elements.find(({ id }) => id === place.elementId),
      place.cell,
    )
    return found && wholeText(textsOf(found))
  }

  function current(place: LiveText['place']): string | undefined {
    sharing()?.tellRefused()
    return textAt(place)
  }

  function send(
    place: LiveText['place'],
    text: string,
    { more = [], continuesLast = false, isAhead = false }: WriteOptions = {},
  ): boolean {
    // It would come into the deck only later, and look as if it were gone until then.
    if (sharing()?.isPreparing()) return false
    const from = textAt(place) ?? ''
    isWriting = true
    let done
    try {
      done = deck.run([textAction(place, text), ...more], { continuesLast })
    } finally {
      isWriting = false
    }
    if (done && sharing()) {
      sent.set(done.transaction.id, { place, from, to: text, isShown: !isAhead })
      if (sent.size > MOST_SENT) sent.delete(sent.keys().next().value!)
    }
    return done !== undefined || deck.message.value === ''
  }

  function offer() {
    const open = waiting.value
    waiting.value = []
    const kept = open.filter((typed) => {
      const now = current(typed.place)
      // What it was typed into is gone.
      if (now === undefined) return false
      if (!isFree(typed.place)) return true
      const text = mergeTexts(typed.from, typed.to, now)
      return text !== now && !send(typed.place, text, { isAhead: true }) && sharing() !== undefined
    })
    // While these were written, others may have come back.
    waiting.value = [...kept, ...waiting.value]
    for (const live of followed) if (isFree(live.place)) live.flush()
    offerLater()
  }
  function offerLater() {
    clearTimeout(retry)
    isHeldBack.value = [...followed].some((live) => live.text() !== live.base)
    if (waiting.value.length > 0 || isHeldBack.value) retry = setTimeout(offer, RETRY)
  }
  onScopeDispose(() => clearTimeout(retry))

  function noteShown({ place, base }: LiveText) {
    const isShown = base === current(place)
    for (const [id, typed] of sent) if (isEqual(typed.place, place)) sent.set(id, { ...typed, isShown })
  }

  return {
    follow(live) {
      noteShown(live)
      followed.add(live)
      return () => {
        followed.delete(live)
        const { place, base: from } = live
        const to = live.text()
        if (from !== to && sharing()) waiting.value = [...waiting.value, { place, from, to }]
        offerLater()
      }
    },
    current,
    write: ({ place }, text, options) => send(place, text, options),
    noteShown,
    reclaim(place) {
      const mine = waiting.value.filter((typed) => isEqual(typed.place, place))
      waiting.value = waiting.value.filter((typed) => !mine.includes(typed))
      return mine.reduce((text, { from, to }) => mergeTexts(from, to, text), current(place) ?? '')
    },
    offerLater,
    get isWriting() {
      return isWriting
    },
    takeBack(transactionId) {
      const typed = sent.get(transactionId)
      if (!typed) return
      const later = [...sent].slice([...sent.keys()].indexOf(transactionId) + 1)
      sent.delete(transactionId)
      const { place, from, to, isShown } = typed
      const next = later.find(([, one]) => isEqual(one.place, place))
      const live = [...followed].find((one) => isEqual(one.place, place))
      // The whole text was written again since, so the deck still has it as long as it has that.
      if (next) {
        const [id, one] = next
        sent.set(id, { ...one, from: mergeTexts(to, from, one.from), isShown: isShown && one.isShown })
      } else if (live && isShown) live.base = mergeTexts(to, from, live.base)
      else waiting.value = [...waiting.value, { place, from, to }]
      offerLater()
    },
    isWaiting: computed(() => isHeldBack.value || waiting.value.length > 0),
  }
}
