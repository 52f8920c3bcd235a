import { nextTick, type ShallowRef, watch } from 'vue'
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
}

export interface TextRegionPorts {
  readonly session: RegionSession
  readonly root: () => HTMLElement | null
  readonly isPlain: boolean
  /** Gives over what was typed. */
  readonly handOver: () => void
  readonly close: (isDone: boolean) => void
  readonly open: (region: TextRegion) => void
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
    open({ snapshot, typingFormat, isPlain, format: session.format, write: session.write, focus })
    await nextTick()
    focus()
  })
  return {
    leave({ relatedTarget }: FocusEvent) {
      if (!(relatedTarget instanceof Element) || root()?.contains(relatedTarget) || relatedTarget.closest(TOOLS)) return
      close(false)
    },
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
