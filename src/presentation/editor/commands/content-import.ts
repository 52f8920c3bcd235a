import { type Ref, ref, watch } from 'vue'
import { holdKeys } from '@/ui/base'
import type { PptxDocument, PptxElement } from '../../model'
import { openPptxEditing, type PptxKernelSession } from '../../session'
import type { DeckBinding } from '../deck-binding'
import type { DeckSelection } from '../deck-selection'
import { adoptingActions, type ForeignSlides, foreignSlides, type SlideLook } from './adopted-slides'
import { withFittedPlaces } from './fitted-places'
import { portableRecords } from './portable-records'

/** What one presentation takes over from another file. */
export interface ContentImport {
  /** Slides of the file, behind the selected ones unless told otherwise. Answers the ids that they have here. */
  reuseSlides(file: DeckFile, look: SlideLook, options?: ReuseOptions): Promise<readonly string[]>
  /** Slides that were copied there. What is typed meanwhile comes after them. */
  pasteSlides(foreign: ForeignSlides, look: SlideLook): Promise<boolean>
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
  const place = () => ({
    chosen: JSON.stringify([selection.slideIds.value, selection.record.value]),
    behind: selection.slideIds.value.at(-1),
  })
  /** Answers the ids that the slides have here, or nothing if they didn't come. */
  async function adopt(
    foreign: ForeignSlides,
    look: SlideLook,
    {
      index,
      asked = place(),
      isCurrent,
    }: { readonly index?: number | undefined; readonly asked?: ReturnType<typeof place>; isCurrent(): boolean },
  ): Promise<readonly string[] | undefined> {
    const { value: session } = deck.session
    if (!session) return undefined
    const planned = () => {
      // They belong where they were asked for, though somebody may look at another slide by now.
      const before = session.peekDocument().slides.findIndex(({ id }) => id === asked.behind)
      const next = before < 0 ? selection.afterSlides.value : before + 1
      return adoptingActions(foreign, look, session, index ?? next)
    }
    if (look === 'destination') {
      // They are measured as they were, and as they will be.
      const elements = [...foreign.slides, ...planned().slides].flatMap((slide) => slide.elements)
      await bringFont(undefined, elements)
      if (!isCurrent()) return undefined
    }
    const { actions, slideIds } = planned()
    // Who went on to something else meanwhile stays there.
    const isWaiting = place().chosen === asked.chosen
    if (!deck.run(actions)) return undefined
    if (isWaiting) selection.selectSlides(slideIds)
    return slideIds
  }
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
      const asked = place()
      const use = async (other: PptxDocument, session: PptxKernelSession, isCurrent: () => boolean) => {
        const chosen = slideIndexes ? slideIndexes.flatMap((at) => other.slides[at] ?? []) : other.slides
        const { records, problem, pictured } = portableRecords(chosen, session)
        if (problem) throw problem
        const foreign = foreignSlides(other, records)
        if (!foreign.slides.length) return
        const isWanted = () => {
          signal?.throwIfAborted()
          return isCurrent()
        }
        added = (await adopt(foreign, look, { index, asked, isCurrent: isWanted })) ?? []
        if (added.length > 0 && pictured.length > 0) onPictured()
      }
      isBusy.value = true
      try {
        await read(file, use, { signal })
      } finally {
        isBusy.value = false
      }
      return added
    },
    async pasteSlides(foreign, look) {
      const { value: before } = deck.session
      const release = holdKeys()
      try {
        const isCurrent = () => deck.session.value === before && deck.isEditable.value
        return (await adopt(foreign, look, { isCurrent })) !== undefined
      } finally {
        release()
      }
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
