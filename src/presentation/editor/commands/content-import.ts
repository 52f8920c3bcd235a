import { type Ref, ref, watch } from 'vue'
import type { PptxDocument } from '../../model'
import { openPptxEditing, type PptxKernelSession } from '../../session'
import type { DeckBinding } from '../deck-binding'
import type { DeckSelection } from '../deck-selection'
import { adoptingActions, foreignSlides, type SlideLook } from './adopted-slides'
import { portableRecords } from './portable-records'

/** What one presentation takes over from another file. */
export interface ContentImport {
  /** Slides of the file, behind the current one unless told otherwise. Answers the ids that they have here. */
  reuseSlides(file: Blob, look: SlideLook, options?: ReuseOptions): Promise<readonly string[]>
  /** Its colours and fonts. */
  applyTheme(file: Blob): Promise<void>
  /** What people are told of it meanwhile and afterwards. */
  readonly status: Ref<string>
}

export interface ReuseOptions {
  /** Places in the file, from 0; all unless given. */
  readonly slideIndexes?: readonly number[]
  readonly index?: number
  readonly signal?: AbortSignal
}

export function useContentImport(deck: DeckBinding, selection: DeckSelection): ContentImport {
  /** Nothing happens when this presentation was closed in the meantime. */
  async function read(
    file: Blob,
    use: (other: PptxDocument, session: PptxKernelSession) => void,
    signal?: AbortSignal,
  ) {
    const { value: before } = deck.session
    const session = await openPptxEditing(file, signal && { signal })
    try {
      if (deck.session.value === before && deck.isEditable.value) use(session.peekDocument(), session)
    } finally {
      session.dispose()
    }
  }
  const status = ref('')
  // Until somebody goes on.
  watch(deck.revision, () => (status.value = ''), { flush: 'sync' })
  return {
    status,
    async reuseSlides(file, look, { slideIndexes, index, signal } = {}) {
      let added: readonly string[] = []
      const use = (other: PptxDocument, session: PptxKernelSession) => {
        const chosen = slideIndexes ? slideIndexes.flatMap((at) => other.slides[at] ?? []) : other.slides
        const { records, problem } = portableRecords(chosen, session)
        if (problem) throw problem
        const foreign = foreignSlides(other, records)
        if (!foreign.slides.length) return
        const at = index ?? selection.slideIndex.value + 1
        const { actions, slideIds } = adoptingActions(foreign, look, deck.session.value!, at)
        if (!deck.run(actions)) return
        added = slideIds
        selection.selectSlides(slideIds)
      }
      await read(file, use, signal)
      return added
    },
    applyTheme: (file) => read(file, ({ theme }) => theme && deck.run([{ type: 'restyleDeck', theme }])),
  }
}
