import type { PptxDocument } from '../../model'
import { openPptxEditing, type PptxKernelSession } from '../../session'
import type { DeckBinding } from '../deck-binding'
import type { DeckSelection } from '../deck-selection'
import { portableRecords } from './portable-records'

/** What one presentation takes over from another file. */
export interface ContentImport {
  /** All slides of the file, behind the current one, in the look of this presentation. */
  reuseSlides(file: Blob): Promise<void>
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
    reuseSlides: (file) =>
      read(file, ({ slides: found }, session) => {
        const before = new Set(deck.document.value!.slides.map(({ id }) => id))
        const slides = portableRecords(found, session)
        if (!slides.length || !deck.run([{ type: 'pasteSlides', slides, index: selection.slideIndex.value + 1 }]))
          return
        selection.selectSlides(deck.document.value!.slides.filter(({ id }) => !before.has(id)).map(({ id }) => id))
      }),
    applyTheme: (file) => read(file, ({ theme }) => theme && deck.run([{ type: 'restyleDeck', theme }])),
  }
}
