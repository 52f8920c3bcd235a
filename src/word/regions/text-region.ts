import { nextTick, onBeforeUnmount, onMounted, type ShallowRef, watch } from 'vue'
import { mergeTexts } from '@/text/differences'
import { holdKeys } from '@/ui/base'
import { pressCheckBox, type PressedText, pressedWordAt } from '@/word/canvas'
import {
  type DocxCommand,
  findInlineControl,
  findParagraph,
  inlineLength,
  paragraphsOf,
  paragraphText,
  type SelectionFormat,
  stableStringify,
  type TextFormat,
  type TextRange,
  type WordDocument,
} from '@/word/model'
import { survivingSelection, type WordEditorSnapshot } from '@/word/session'
import { stretchText, typingCommands } from '../collaboration/typed-stretch'
import type { RegionAuthor, RegionSession } from './region-session'

/** A piece of text on the page that is edited now: the commands for text and paragraphs go to it. */
export interface TextRegion {
  readonly snapshot: Readonly<ShallowRef<WordEditorSnapshot | undefined>>
  readonly typingFormat: ShallowRef<TextFormat>
  /** It can't hold lists. */
  readonly isPlain: boolean
  format(): SelectionFormat
  write(commands: readonly DocxCommand[]): void
  focus(): void
  /** Brings what was typed just now into the document around it. */
  handOver(): void
  /** Takes the text as a step back or forward has left it. */
  followStep(): void
}

export interface TextRegionPorts {
  readonly session: RegionSession
  readonly root: () => HTMLElement | null
  readonly isPlain: boolean
  readonly given: GivenText
  /** What the document around it holds of it. It changes when others write there, too. */
  readonly held: () => unknown
  /** The text as the document around it has it now; nothing when that has it no longer. */
  readonly current: () => WordDocument | undefined
  readonly author: () => RegionAuthor | undefined
  readonly close: (isDone: boolean) => void
  readonly open: (region: TextRegion) => void
  /** Where it was pressed; else it begins at its end. */
  readonly pressed: () => PressedText | undefined
}

/** What is selected when a text opens. */
function beginning(document: WordDocument, pressed: PressedText | undefined): TextRange | undefined {
  const last = document.blocks.at(-1)
  const paragraph = (pressed && findParagraph(document, pressed.blockId)) ?? (last?.type === 'paragraph' && last)
  if (!paragraph) return undefined
  const at = Math.max(0, inlineLength(paragraph.children) - (pressed?.fromEnd ?? 0))
  const clicks = pressed?.clicks ?? 1
  const { start, end } =
    clicks > 2
      ? { start: 0, end: inlineLength(paragraph.children) }
      : clicks === 2
        ? pressedWordAt(paragraphText(paragraph), at)
        : { start: at, end: at }
  const { id: blockId } = paragraph
  const dragged = pressed?.to && beginning(document, { ...pressed.to, clicks: 1 })
  return { anchor: { blockId, offset: start }, focus: dragged?.focus ?? { blockId, offset: end } }
}

const PAUSE = 400

/** What is typed on its way into the document around it: at every pause, when it is asked for, and at the end. */
export interface GivenText {
  typed(content: WordDocument): void
  handOver(): void
  /** The text as the document around it had it last. */
  readonly last: WordDocument | undefined
  /** The text is followed anew from here. What waits is the caller's. */
  begin(content: WordDocument): void
  /** Whether a change of the document around it came from here. */
  readonly isGiving: boolean
}

export function useGivenText(give: (content: WordDocument) => void, held: () => unknown): GivenText {
  let timer: ReturnType<typeof setTimeout> | undefined
  let waiting: WordDocument | undefined
  let last: WordDocument | undefined
  let giving = 0
  function handOver() {
    clearTimeout(timer)
    const content = waiting
    waiting = undefined
    if (!content) return
    const before = stableStringify(held())
    giving++
    give(content)
    void nextTick(() => {
      giving--
      // Where others keep it out, it comes with what is typed next.
      if (stableStringify(held()) === before) waiting ??= content
      else last = content
    })
  }
  onBeforeUnmount(handOver)
  return {
    handOver,
    typed(content) {
      waiting = content
      clearTimeout(timer)
      timer = setTimeout(handOver, PAUSE)
    },
    get last() {
      return last
    },
    begin(content) {
      clearTimeout(timer)
      waiting = undefined
      last = content
    },
    get isGiving() {
      return giving > 0
    },
  }
}

const wholeText = (document: WordDocument) =>
  stretchText(
    document,
    paragraphsOf(document).map(({ id }) => id),
  ) ?? ''

/** Where a press leaves the text open: what formats it, and what belongs to that. */
const TOOLS = '.qrn-kit-ui-ribbon-surface, .qrn-kit-ui-overlay-root, [role="dialog"], [role="menu"]'

const isStep = ({ ctrlKey, metaKey, altKey, key }: KeyboardEvent) =>
  (ctrlKey || metaKey) && !altKey && /^[yz]$/i.test(key)

/** Takes the keyboard once the text is there, and ends when a person goes on elsewhere. */
export function useTextRegion(ports: TextRegionPorts) {
  const { session, root, isPlain, given, close, open, pressed } = ports
  const { handOver } = given
  const { snapshot, isReady, typingFormat } = session
  const focus = () => root()?.querySelector<HTMLElement>('[role=textbox]')?.focus({ preventScroll: true })
  /** Its letters were pressed once more before it lay over them. */
  watch(pressed, (place) => {
    const range = place && isReady.value && snapshot.value && beginning(snapshot.value.document, place)
    if (range) session.select({ kind: 'text', ...range })
  })
  let isOpen = false
  watch(isReady, async (ready) => {
    const range = ready && !isOpen && snapshot.value && beginning(snapshot.value.document, pressed())
    if (!range) return
    isOpen = true
    session.select({ kind: 'text', ...range })
    const { format, write } = session
    open({
      snapshot,
      typingFormat,
      isPlain,
      format,
      write,
      focus,
      handOver,
      followStep: () => void follow({ keepsTyped: false }),
    })
    await nextTick()
    focus()
    const { checkBoxId: id, to } = pressed() ?? {}
    const document = snapshot.value?.document
    const box = document && id !== undefined && !to && findInlineControl(document, { kind: 'contentControl', id })
    if (box) write(pressCheckBox(document, box))
    followOthers()
  })
  let isFollowing = false
  let isBehind = false
  /** Takes the text as the document around it has it by now, and with `keepsTyped` what was typed here since. */
  async function follow({ keepsTyped }: { readonly keepsTyped: boolean }) {
    isFollowing = true
    const giveKeys = holdKeys()
    await nextTick()
    isBehind = false
    const [before, next] = [snapshot.value, ports.current()]
    if (before && next) {
      const [last, typed, now] = [given.last ?? before.document, before.document, next].map(wholeText)
      given.begin(next)
      await session.begin(next, ports.author())
      const blockIds = paragraphsOf(next).map(({ id }) => id)
      const commands = keepsTyped ? typingCommands(next, { blockIds }, mergeTexts(last!, typed!, now!)) : []
      if (commands.length > 0) session.write(commands)
      const { document } = snapshot.value!
      session.select(survivingSelection(before.selection, before.document, document, { followsText: true }))
      await nextTick()
      focus()
    } else close(true)
    isFollowing = false
    giveKeys()
    followOthers()
  }
  function followOthers() {
    if (isBehind && isOpen && !isFollowing) void follow({ keepsTyped: true })
  }
  watch(
    () => stableStringify(ports.held()),
    () => {
      isBehind ||= !given.isGiving
      followOthers()
    },
  )
  // Not when this text loses the keyboard: a button that turns itself off takes it along.
  function leave({ target }: FocusEvent) {
    if (!(target instanceof Element) || !isReady.value || root()?.contains(target) || target.closest(TOOLS)) return
    // Who looks something up in another document comes back to where they wrote.
    const editor = root()?.closest('[data-editor-shell]')
    if (editor && !editor.contains(target)) return
    close(false)
  }
  onMounted(() => document.addEventListener('focusin', leave))
  onBeforeUnmount(() => document.removeEventListener('focusin', leave))
  return {
    /**
     * The text may have opened between two presses and not be drawn yet: the browser finds no word then. A third one means
     * the paragraph.
     */
    onDoubleClick({ detail }: MouseEvent) {
      const pressed = snapshot.value?.document
      // Until the press is over, the browser's own caret holds.
      setTimeout(() => {
        const { document, selection } = snapshot.value ?? {}
        const { blockId, offset } = selection?.focus ?? {}
        const paragraph = document === pressed && blockId !== undefined && findParagraph(document!, blockId)
        const hasWord = selection?.anchor.blockId !== blockId || selection?.anchor.offset !== offset
        if (!paragraph || (hasWord && detail <= 2)) return
        const clicks = Math.max(2, detail)
        const fromEnd = inlineLength(paragraph.children) - offset!
        session.select({ kind: 'text', ...beginning(document!, { blockId: paragraph.id, fromEnd, clicks })! })
      })
    },
    onKeydown(event: KeyboardEvent) {
      if (event.key === 'Escape') {
        event.stopPropagation()
        // The person goes back to the text around it.
        return close(true)
      }
      // The document around it takes steps back and forward: there, what was typed stands in one order with all else.
      if (!isStep(event)) session.onKeydown(event)
      // Saving and the like come next, and want the whole text.
      if (event.ctrlKey || event.metaKey) handOver()
    },
  }
}
