import type { PptxDocument } from '../../model'
import { openPptxEditing, type PptxKernelSession } from '../../session'
import type { DeckBinding } from '../deck-binding'
import type { DeckSelection } from '../deck-selection'
import { adoptingActions, foreignSlides, type SlideLook } from './adopted-slides'
import { portableRecords } from './portable-records'

/** What one presentation takes over from another file. */
export interface ContentImport {
  /** All slides of the file, behind the current one. */
  reuseSlides(file: Blob, look: SlideLook): Promise<void>
  /** Its colours and fonts. */
  applyTheme(file: Blob): Promise<void>
}

export function useContentImport(deck: DeckBinding, selection: DeckSelection): ContentImport {
  /** Nothing happens when this presentation was closed in the meantime. */
  async function read(file: Blob, use: (other: PptxDocument, session: PptxKernelSession) => void) {
    const { value: before } = deck.session
    const session = await openPptxEditing(file)
    try {
      if (deck.session.value === before && deck.isEditable.value) use(session.peekDocument(), session)
    } finally {
      session.dispose()
    }
  }
  return {
    reuseSlides: (file, look) =>
      read(file, (other, session) => {
        const foreign = foreignSlides(other, portableRecords(other.slides, session))
        if (!foreign.slides.length) return
        const at = selection.slideIndex.value + 1
        const { actions, slideIds } = adoptingActions(foreign, look, deck.session.value!, at)
        if (deck.run(actions)) selection.selectSlides(slideIds)
      }),
    applyTheme: (file) => read(file, ({ theme }) => theme && deck.run([{ type: 'restyleDeck', theme }])),
  }
}
