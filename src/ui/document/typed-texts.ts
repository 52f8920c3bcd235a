import { computed, type ComputedRef, onScopeDispose, ref, shallowRef } from 'vue'
import { PERSON_WRITING_PAUSE } from '@/core/ai'
import { isEqual } from '@/schema'
import { changesBetween, mergeTexts } from '@/text/differences'
import { isWithinWord } from '@/text/scripts'
import { collectLateLetters } from './late-letters'

/** A text that somebody is typing into, in whatever field. */
export interface LiveText<Place> {
  readonly place: Place
  /**
   * The document's text as far as the field follows it. In what the field differs, that was typed; in what the document
   * differs, that is still to be shown.
   */
  base: string
  /** What stands in the field. */
  text(): string
  /** Writes that into the document, if it can be written now. */
  flush(): void
  /** Somebody has put the caret there: the place may not go, although nothing was typed yet. */
  readonly hasCaret?: boolean
}

/** What became of the whole text at a place. */
export interface TypedText<Place> {
  readonly place: Place
  readonly from: string
  readonly to: string
}

export interface TypedTextPorts<Place, Options> {
  /** Nothing while the document isn't shared. */
  readonly sharing: () =>
    | {
        /** Whether edits take place later, because an earlier one is still being made ready. */
        readonly isPreparing: boolean
        /** Whoever watches for edits that were taken out again hears of the latest at once. */
        tellRollbacks(): void
      }
    | undefined
  /** Whether somebody else is at work there. */
  readonly isTaken: (place: Place) => boolean
  /** What the document has; nothing when the place is gone. */
  readonly textAt: (place: Place) => string | undefined
  /** One step that puts the text there. Names the edit; an empty name when there was nothing to do, none when it was refused. */
  readonly put: (place: Place, text: string, options: (WriteOptions & Options) | undefined) => string | undefined
  /** Rises with every step that the person makes or takes back. With it, all that is typed without a pause is one step. */
  readonly ownSteps?: () => number
  /** What a text that had to wait makes of the present one; nothing when they don't go together. Merged by letters unless given. */
  readonly merge?: (typed: TypedText<Place>, now: string) => string | undefined
  /** Others have deleted what it was typed into before it could get there. */
  readonly onGone?: (typed: TypedText<Place>) => void
}

export interface WriteOptions {
  /** The field doesn't show it yet. */
  readonly isAhead?: boolean
  /** One undo takes back this and what was typed before. */
  readonly continuesStep?: boolean
}

interface SentText<Place> extends TypedText<Place> {
  /** The field's base has it. */
  readonly isShown: boolean
}

/**
 * Typed texts on their way into a document, which others may be changing. A change that is refused, or taken out again
 * because others were at work there, goes back to the field that still shows it, or waits here until there is room for it.
 */
export interface TypedTexts<Place, Options = object> {
  /** To be closed by the function that this gives. What isn't written by then is written when it can be. */
  follow(live: LiveText<Place>): () => void
  /** What the document has now, when it is known what others have taken out of it. Nothing when the place is gone. */
  current(place: Place): string | undefined
  /** One step that puts `text` in place of what the document has there. False when it was refused. */
  write(place: Place, text: string, options?: WriteOptions & Options): boolean
  /** What was typed into `from`, in the text as it is now. */
  merge(typed: TypedText<Place>, now: string): string
  /** Whether it was put behind what others have written, instead of letters of the same person. */
  begins(typed: TypedText<Place>): boolean
  /** To be told whenever the field has followed the document. */
  noteShown(live: LiveText<Place>): void
  /** Whether a text can be written there now. Where others are at work it waits. */
  isFree(place: Place): boolean
  /** The text at a place with what still waits to be written, which is the field's from now on. */
  reclaim(place: Place): string
  /** Writes what was typed without a field, and had to be taken out of the document, when there is room for it. */
  keep(typed: readonly TypedText<Place>[]): void
  /**
   * Parts of the document have moved: tells where each place is now, and how a text reads there that names others.
   */
  relocate(
    placeNow: (place: Place) => Place | undefined,
    textNow?: (text: string, from: Place, to: Place) => string,
  ): void
  /** Offers text again that others keep out. */
  offerLater(): void
  /** Writes what all fields have, where it can be written now. */
  flush(): void
  /** Where the document's texts have a caret, whether or not anything was typed there. */
  carets(): readonly Place[]
  /** The person has paused: what is typed next is a step of its own. */
  rest(): void
  /** Rises with every step that the person makes or takes back, where the document counts them. */
  ownSteps(): number
  /**
   * Whether a change would take away what somebody is typing now. `textAfter` gives the text that would then stand at a
   * place; nothing when the place would be gone.
   */
  isTakenAway(textAfter: (place: Place) => string | undefined): boolean
  /** Somebody is typing now, or has just paused. */
  readonly isTyping: boolean
  readonly isShared: boolean
  /** A text is on its way into the document that was put together from what that has: nothing may come between. */
  readonly isWriting: boolean
  /** An edit that was in the document has been taken out again. True when its text comes in again by itself. */
  takeBack(transactionId: string): boolean
  /** While others are at work there, typed text is kept here and written to the document when they pause. */
  readonly isWaiting: ComputedRef<boolean>
}

interface TypedLetters {
  readonly letters: string
  /** Whether a word goes on before the first and behind the last of them. */
  readonly isWithinWord: readonly [boolean, boolean]
}

/** The letters before the caret, as far as a change of text tells where that is. */
function lettersTyped(from: string, to: string): TypedLetters {
  const last = changesBetween(from, to).at(-1)
  const end = last ? to.length - (from.length - last.end) : to.length
  const start = Math.max(0, end - 12)
  return { letters: to.slice(start, end), isWithinWord: [isWithinWord(to, start), isWithinWord(to, end)] }
}

/** Whether a text still has what was typed. The first letter of a sentence stands in many other words. */
function hasTyped(text: string, typed: TypedLetters): boolean {
  const { letters } = typed
  const [isBegun, goesOn] = typed.isWithinWord
  for (let at = text.indexOf(letters); at >= 0; at = text.indexOf(letters, at + 1)) {
    if ((isBegun || !isWithinWord(text, at)) && (goesOn || !isWithinWord(text, at + letters.length))) return true
  }
  return false
}

/** How often text is offered again that others keep out. */
const RETRY = 1000
/** So many letters tell whether the person has written there before. */
const LETTERS_KNOWN = 3
/** Changes that may still be taken out again. */
const MOST_SENT = 200

export function useTypedTexts<Place, Options = object>(
  ports: TypedTextPorts<Place, Options>,
): TypedTexts<Place, Options> {
  const { sharing, textAt } = ports
  const followed = new Set<LiveText<Place>>()
  /** Those whose place is gone, though another part of the document may be called like it now. */
  const lost = new WeakSet<LiveText<Place>>()
  const sent = new Map<string, SentText<Place>>()
  /** Text whose field is gone. */
  const waiting = shallowRef<readonly TypedText<Place>[]>([])
  const isHeldBack = ref(false)
  let isWriting = false
  let latest: { readonly place: Place; readonly typed: TypedLetters; readonly time: number } | undefined
  /** What was written before the person paused: because the document was kept, or an application changed it. */
  let run: { readonly place: Place; readonly ownSteps: number } | undefined
  let retry: ReturnType<typeof setTimeout> | undefined
  /** What somebody was typing whose place is gone, as long as they go on. */
  let late: TypedText<Place> | undefined
  /** The whole document is closed: what is typed from now on is for another. */
  let isClosed = false
  let dropLetters = () => {}

  const isTyping = () =>
    latest !== undefined &&
    performance.now() - latest.time <= PERSON_WRITING_PAUSE &&
    [...followed].some((live) => isEqual(live.place, latest!.place))
  const isFree = (place: Place) => !sharing()?.isPreparing && !ports.isTaken(place)

  function current(place: Place): string | undefined {
    sharing()?.tellRollbacks()
    return textAt(place)
  }

  function begins({ place, from, to }: TypedText<Place>): boolean {
    const before = from.slice(0, changesBetween(from, to)[0]?.start)
    const isOwn = (own: SentText<Place>) =>
      isEqual(own.place, place) && before.endsWith(lettersTyped(own.from, own.to).letters.slice(-LETTERS_KNOWN))
    return sharing() !== undefined && ![...sent.values()].some(isOwn)
  }
  const merge = (typed: TypedText<Place>, now: string) =>
    typed.from === now ? typed.to : mergeTexts(typed.from, typed.to, now, { begins: begins(typed) })

  function send(place: Place, text: string, options?: WriteOptions & Options): boolean {
    // It would come into the document only later, and look as if it were gone until then.
    if (sharing()?.isPreparing) return false
    const from = textAt(place) ?? ''
    const continuesStep = run !== undefined && run.ownSteps === ports.ownSteps?.() && isEqual(run.place, place)
    isWriting = true
    let name
    try {
      name = ports.put(place, text, continuesStep ? ({ ...options, continuesStep } as WriteOptions & Options) : options)
    } finally {
      isWriting = false
    }
    if (name !== undefined) run = ports.ownSteps && { place, ownSteps: ports.ownSteps() }
    if (name !== undefined) latest = { place, typed: lettersTyped(from, text), time: performance.now() }
    if (name && sharing()) {
      sent.set(name, { place, from, to: text, isShown: !options?.isAhead })
      if (sent.size > MOST_SENT) sent.delete(sent.keys().next().value!)
    }
    return name !== undefined
  }

  /** What was typed at one place, letter by letter, is one text. */
  function tellGone(gone: readonly TypedText<Place>[]) {
    const texts: TypedText<Place>[] = []
    for (const typed of gone) {
      const index = texts.findIndex(({ place }) => isEqual(place, typed.place))
      const earlier = texts[index]
      if (earlier) texts[index] = { ...earlier, to: mergeTexts(typed.from, typed.to, earlier.to) }
      else texts.push(typed)
    }
    for (const typed of texts) {
      if (late && isEqual(late.place, typed.place)) late = typed
      else ports.onGone?.(typed)
    }
  }

  /** A field has closed in which somebody was typing, because its place is gone. */
  function awaitLetters(typed: TypedText<Place>) {
    late = typed
    dropLetters = collectLateLetters((letters) => {
      const { from, to } = late!
      late = undefined
      const last = changesBetween(from, to).at(-1)
      const caret = last ? to.length - (from.length - last.end) : to.length
      const text = to.slice(0, caret) + letters + to.slice(caret)
      if (text !== from) ports.onGone?.({ ...typed, from, to: text })
    })
  }

  function offer() {
    const open = waiting.value
    waiting.value = []
    const gone: TypedText<Place>[] = []
    const kept = open.filter((typed) => {
      const now = current(typed.place)
      if (now === undefined) {
        gone.push(typed)
        return false
      }
      if (!isFree(typed.place)) return true
      const text = ports.merge ? ports.merge(typed, now) : merge(typed, now)
      if (text === undefined || text === now) return false
      return !send(typed.place, text, { isAhead: true } as WriteOptions & Options) && sharing() !== undefined
    })
    tellGone(gone)
    // While these were written, others may have come back.
    waiting.value = [...kept, ...waiting.value]
    for (const live of followed) if (isFree(live.place)) live.flush()
    offerLater()
  }
  function offerLater() {
    clearTimeout(retry)
    isHeldBack.value = sharing() !== undefined && [...followed].some((live) => live.text() !== live.base)
    if (waiting.value.length > 0 || isHeldBack.value) retry = setTimeout(offer, RETRY)
  }
  onScopeDispose(() => {
    isClosed = true
    dropLetters()
    clearTimeout(retry)
  })

  function flush() {
    for (const live of followed) live.flush()
  }

  function noteShown({ place, base }: LiveText<Place>) {
    const isShown = base === current(place)
    for (const [id, typed] of sent) if (isEqual(typed.place, place)) sent.set(id, { ...typed, isShown })
  }

  return {
    follow(live) {
      noteShown(live)
      followed.add(live)
      return () => {
        const wasTyping = isTyping() && isEqual(live.place, latest!.place)
        followed.delete(live)
        const { place, base: from } = live
        const to = live.text()
        const isGone = lost.has(live) || textAt(place) === undefined
        if (sharing() && !isClosed && !late && (wasTyping || from !== to) && isGone)
          awaitLetters({ place, from: '', to: '' })
        if (from === to || !sharing()) run = undefined
        else if (lost.has(live)) tellGone([{ place, from, to }])
        // The rest of what was typed belongs to the same step, however late it comes.
        else waiting.value = [...waiting.value, { place, from, to }]
        offerLater()
      }
    },
    current,
    isFree,
    merge,
    begins,
    write: send,
    noteShown,
    reclaim(place) {
      const mine = waiting.value.filter((typed) => isEqual(typed.place, place))
      waiting.value = waiting.value.filter((typed) => !mine.includes(typed))
      return mine.reduce((text, { from, to }) => mergeTexts(from, to, text), current(place) ?? '')
    },
    keep(typed) {
      waiting.value = [...waiting.value, ...typed]
      offerLater()
    },
    relocate(placeNow, textNow = (text) => text) {
      // What the document has lost by the same change waits too.
      sharing()?.tellRollbacks()
      const gone: TypedText<Place>[] = []
      function moved<Typed extends TypedText<Place>>(typed: Typed): Typed | undefined {
        const place = placeNow(typed.place)
        if (place === undefined) return undefined
        const [from, to] = [typed.from, typed.to].map((text) => textNow(text, typed.place, place))
        return { ...typed, place, from, to }
      }
      waiting.value = waiting.value.flatMap((typed) => {
        const next = moved(typed)
        if (!next) gone.push(typed)
        return next ?? []
      })
      for (const [id, typed] of sent) {
        const next = moved(typed)
        if (next) sent.set(id, next)
        else sent.delete(id)
      }
      for (const live of followed) if (placeNow(live.place) === undefined) lost.add(live)
      if (latest) latest = { ...latest, place: placeNow(latest.place) ?? latest.place }
      tellGone(gone)
    },
    offerLater,
    flush,
    carets: () => [...followed].filter(({ hasCaret }) => hasCaret).map(({ place }) => place),
    rest() {
      // What others keep out still belongs to what was typed before.
      if (![...followed].some((live) => live.text() !== live.base)) run = undefined
    },
    ownSteps: () => ports.ownSteps?.() ?? 0,
    isTakenAway(textAfter) {
      flush()
      if ([...followed].some(({ place, hasCaret }) => hasCaret && textAfter(place) === undefined)) return true
      if (!isTyping()) return false
      const text = textAfter(latest!.place)
      return text === undefined || !hasTyped(text, latest!.typed)
    },
    get isTyping() {
      return isTyping()
    },
    get isShared() {
      return sharing() !== undefined
    },
    get isWriting() {
      return isWriting
    },
    takeBack(transactionId) {
      const typed = sent.get(transactionId)
      if (!typed) return false
      const later = [...sent].slice([...sent.keys()].indexOf(transactionId) + 1)
      sent.delete(transactionId)
      const { place, from, to, isShown } = typed
      const next = later.find(([, one]) => isEqual(one.place, place))
      const live = [...followed].find((one) => isEqual(one.place, place))
      // The whole text was written again since, so the document still has it as long as it has that.
      if (next) {
        const [id, one] = next
        sent.set(id, { ...one, from: mergeTexts(to, from, one.from), isShown: isShown && one.isShown })
      } else if (live && isShown) live.base = mergeTexts(to, from, live.base)
      else waiting.value = [...waiting.value, { place, from, to }]
      offerLater()
      return true
    },
    isWaiting: computed(() => isHeldBack.value || waiting.value.length > 0),
  }
}

/** A field of plain letters. */
export interface TypedFieldPorts {
  read(): string
  /** With `isOwn` the person has undone or redone something: the caret goes behind what comes back at its place. */
  show(text: string, isOwn?: boolean): void
  /** An input method still puts letters together. */
  readonly isComposing?: () => boolean
  /** False while nothing shall be tried. */
  readonly mayWrite?: () => boolean
  /** It is only there while the caret is. */
  readonly hasCaret?: boolean
}

/** A field over a text of the document that others may change too. */
export interface TypedField {
  /** Writes what was typed into the document. */
  write(): void
  /** The document has changed. */
  follow(): void
  /** Writes it, and lets go of the text. */
  leave(): void
}

/** Shows the text at a place in a field, with what still waits to be written there. */
export function openTypedField<Place>(typed: TypedTexts<Place>, place: Place, field: TypedFieldPorts): TypedField {
  const live: LiveText<Place> = {
    place,
    base: typed.current(place) ?? '',
    text: field.read,
    flush: write,
    hasCaret: field.hasCaret,
  }
  field.show(typed.reclaim(place))
  const unfollow = typed.follow(live)
  let steps = typed.ownSteps()

  function write() {
    const mine = field.read()
    if (live.base === mine || typed.isWriting) return
    const now = typed.current(place)
    if (now === undefined) return
    const text = typed.merge({ place, from: live.base, to: mine }, now)
    // Where nobody else is at work, text that is refused can't come in later either.
    const isDone =
      field.mayWrite?.() !== false &&
      (text === now || (typed.isFree(place) && typed.write(place, text)) || !typed.isShared)
    if (isDone) live.base = mine
    steps = typed.ownSteps()
    typed.offerLater()
  }
  return {
    write,
    follow() {
      const isOwn = typed.ownSteps() !== steps
      steps = typed.ownSteps()
      const now = typed.current(place)
      if (now === undefined || now === live.base || field.isComposing?.()) return
      // Others may have changed it while more was typed.
      const mine = field.read()
      const text = typed.merge({ place, from: live.base, to: mine }, now)
      live.base = now
      typed.noteShown(live)
      if (text !== mine) field.show(text, isOwn)
    },
    leave() {
      write()
      unfollow()
    },
  }
}
