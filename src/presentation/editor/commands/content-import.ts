import { type Ref, ref, watch } from 'vue'
import type { PptxDocument, PptxElement } from '../../model'
import { openPptxEditing, type PptxKernelSession } from '../../session'
import type { DeckBinding } from '../deck-binding'
import type { DeckSelection } from '../deck-selection'
import { adoptingActions, foreignSlides, type SlideLook } from './adopted-slides'
import { withFittedPlaces } from './fitted-places'
import { portableRecords } from './portable-records'

/** What one presentation takes over from another file. */
export interface ContentImport {
  /** Slides of the file, behind the selected ones unless told otherwise. Answers the ids that they have here. */
  reuseSlides(file: DeckFile, look: SlideLook, options?: ReuseOptions): Promise<readonly string[]>
  /** The look that people want for slides from other files. */
  readonly look: Ref<SlideLook>
  /** Its colours and fonts. Of several files at a time, the last one holds. */
  applyTheme(file: DeckFile): Promise<void>
  /** Slides are being read; people wait with the next file. */
  readonly isBusy: Ref<boolean>
  /** What people are told of it meanwhile and afterwards. */
  readonly status: Ref<string>
}

export type DeckFile = Blob | Uint8Array<ArrayBuffer>

export interface ReuseOptions {
  /** Places in the file, from 0; all unless given. */
  readonly slideIndexes?: readonly number[]
  readonly index?: number
  readonly signal?: AbortSignal
}

export function useContentImport(
  deck: DeckBinding,
  selection: DeckSelection,
  /** Embedded objects came as pictures. */
  onPictured: () => void,
  /** Loads a font for texts, or those that they have: for all of the presentation, unless there are others. */
  bringFont: (family: string | undefined, elements?: readonly PptxElement[]) => Promise<void>,
): ContentImport {
  /** Nothing happens when this presentation was closed in the meantime, also when the file can't be read. */
  async function read(
    file: DeckFile,
    use: (other: PptxDocument, session: PptxKernelSession, isCurrent: () => boolean) => void | Promise<void>,
    { signal, isWanted = () => true }: { readonly signal?: AbortSignal | undefined; isWanted?(): boolean } = {},
  ) {
    const { value: before } = deck.session
    const isCurrent = () => deck.session.value === before && deck.isEditable.value && isWanted()
    // The caller may go on with its bytes.
    const source = file instanceof Blob ? file : file.slice()
    let session: PptxKernelSession | undefined
    try {
      session = await openPptxEditing(source, signal && { signal })
      if (isCurrent()) await use(session.peekDocument(), session, isCurrent)
    } catch (error) {
      if (isCurrent()) throw error
    } finally {
      session?.dispose()
    }
  }
  const place = () => JSON.stringify([selection.slideIds.value, selection.record.value])
  let themes = 0
  const isBusy = ref(false)
  const status = ref('')
  const look = ref<SlideLook>('source')
  // Until somebody goes on.
  watch(deck.revision, () => (status.value = ''), { flush: 'sync' })
  return {
    status,
    isBusy,
    look,
    async reuseSlides(file, look, { slideIndexes, index, signal } = {}) {
      let added: readonly string[] = []
      const chosenPlace = place()
      const use = async (other: PptxDocument, session: PptxKernelSession, isCurrent: () => boolean) => {
        const chosen = slideIndexes ? slideIndexes.flatMap((at) => other.slides[at] ?? []) : other.slides
        const { records, problem, pictured } = portableRecords(chosen, session)
        if (problem) throw problem
        const foreign = foreignSlides(other, records)
        if (!foreign.slides.length) return
        const tables = foreign.slides.flatMap(({ elements }) => elements.filter(({ type }) => type === 'table'))
        if (look === 'destination' && tables.length > 0) {
          // They are measured as they were, and as they will be.
          for (const family of [undefined, deck.document.value?.theme?.minorFont?.latin])
            await bringFont(family, tables)
          signal?.throwIfAborted()
          if (!isCurrent()) return
        }
        const at = index ?? selection.afterSlides.value
        const { actions, slideIds } = adoptingActions(foreign, look, deck.session.value!, at)
        // Who went on to something else meanwhile stays there.
        const isWaiting = place() === chosenPlace
        if (!deck.run(actions)) return
        added = slideIds
        if (pictured.length > 0) onPictured()
        if (isWaiting) selection.selectSlides(slideIds)
      }
      isBusy.value = true
      try {
        await read(file, use, { signal })
      } finally {
        isBusy.value = false
      }
      return added
    },
    applyTheme(file) {
      const number = ++themes
      const use = async ({ theme }: PptxDocument, _: PptxKernelSession, isCurrent: () => boolean) => {
        if (!theme) throw new Error('The source presentation does not contain a usable theme.')
        for (const { latin } of [theme.majorFont ?? {}, theme.minorFont ?? {}]) if (latin) await bringFont(latin)
        const { value: session } = deck.session
        if (!session || !isCurrent()) return
        const slideIds = session.peekDocument().slides.map(({ id }) => id)
        deck.run(withFittedPlaces([{ type: 'restyleDeck', theme, keepLegible: true }], new Set(slideIds), session))
      }
      return read(file, use, { isWanted: () => number === themes })
    },
  }
}
