import { nextTick, onBeforeUnmount, onMounted, type ShallowRef, watch } from 'vue'
import { type DocxCommand, inlineLength, type SelectionFormat, type TextFormat } from '@/word/model'
import type { WordEditorSnapshot } from '@/word/session'
import type { RegionSession } from './region-session'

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
}

export interface TextRegionPorts {
  readonly session: RegionSession
  readonly root: () => HTMLElement | null
  readonly isPlain: boolean
  readonly handOver: () => void
  readonly close: (isDone: boolean) => void
  readonly open: (region: TextRegion) => void
}

const PAUSE = 400

/** Gives over what was typed last: at every pause, when it is asked for, and at the end. */
export function useHandOver<Content>(give: (content: Content) => void) {
  let timer: ReturnType<typeof setTimeout> | undefined
  let waiting: { readonly content: Content } | undefined
  function handOver() {
    clearTimeout(timer)
    const last = waiting
    waiting = undefined
    if (last) give(last.content)
  }
  onBeforeUnmount(handOver)
  return {
    handOver,
    typed(content: Content) {
      waiting = { content }
      clearTimeout(timer)
      timer = setTimeout(handOver, PAUSE)
    },
  }
}

/** Where a press leaves the text open: what formats it, and what belongs to that. */
const TOOLS = '.qrn-kit-ui-ribbon-surface, .qrn-kit-ui-overlay-root, [role="dialog"], [role="menu"]'

/** Takes the keyboard once the text is there, and ends when a person goes on elsewhere. */
export function useTextRegion({ session, root, isPlain, handOver, close, open }: TextRegionPorts) {
  const { snapshot, isReady, typingFormat } = session
  const focus = () => root()?.querySelector<HTMLElement>('[role=textbox]')?.focus({ preventScroll: true })
  watch(isReady, async (ready) => {
    const last = ready && snapshot.value?.document.blocks.at(-1)
    if (!last || last.type !== 'paragraph') return
    const end = { blockId: last.id, offset: inlineLength(last.children) }
    session.select({ kind: 'text', anchor: end, focus: end })
    open({ snapshot, typingFormat, isPlain, format: session.format, write: session.write, focus, handOver })
    await nextTick()
    focus()
  })
  // Not when this text loses the keyboard: a button that turns itself off takes it along.
  function leave({ target }: FocusEvent) {
    if (!(target instanceof Element) || !isReady.value || root()?.contains(target) || target.closest(TOOLS)) return
    close(false)
  }
  onMounted(() => document.addEventListener('focusin', leave))
  onBeforeUnmount(() => document.removeEventListener('focusin', leave))
  return {
    onKeydown(event: KeyboardEvent) {
      if (event.key === 'Escape') {
        event.stopPropagation()
        // The person goes back to the text around it.
        return close(true)
      }
      session.onKeydown(event)
      // Saving and the like come next, and want the whole text.
      if (event.ctrlKey || event.metaKey) handOver()
    },
  }
}
