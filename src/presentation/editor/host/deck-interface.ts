import type { EditorFiles } from '../editor-files'
import type { PresentationEditor } from '../editor-context'
import { type DeckLocator, type LocatorHighlight, locatorSelection } from './locator'

export interface InsertSlidesOptions {
  /** Places in the given file, from 0; all unless given. */
  readonly slideIndexes?: readonly number[]
  /** Their own look is kept unless they take that of this presentation. */
  readonly formatting?: 'useDestinationTheme' | 'keepSource'
  /** Where they go; behind the current slide unless given. */
  readonly index?: number
  readonly signal?: AbortSignal
}

/** What hosts do with the open presentation. Slides are counted from 0 here. */
export function createDeckInterface(
  { deck, imports, regions, selection }: PresentationEditor,
  files: Pick<EditorFiles, 'exportFile' | 'exportSlides'>,
) {
  const document = () => {
    const { value } = deck.document
    if (!value) throw new Error('No presentation is loaded')
    return value
  }
  const writable = () => {
    const value = document()
    if (!deck.isEditable.value) throw new Error('The presentation is read-only')
    return value
  }
  const idsAt = (indexes: readonly number[]) => {
    const { slides } = document()
    return indexes.map((index) => {
      const slide = slides[index]
      if (!slide) throw new RangeError(`Slide index out of range: ${index}`)
      return slide.id
    })
  }
  const selectedIndexes = () => {
    const chosen = new Set(selection.slideIds.value)
    return (deck.document.value?.slides ?? []).flatMap(({ id }, index) => (chosen.has(id) ? [index] : []))
  }
  return {
    getSelectedSlideIndexes: selectedIndexes,
    /** The first one is shown. */
    setSelectedSlideIndexes(indexes: readonly number[]): void {
      const ids = idsAt(indexes)
      selection.clear()
      if (ids.length > 0) selection.selectSlides(ids)
    },
    setSlidesHidden(indexes: readonly number[], hidden: boolean): void {
      const ids = idsAt(indexes)
      writable()
      if (ids.length > 0) deck.run(ids.map((slideId) => ({ type: 'updateSlideVisibility', slideId, hidden })))
    },
    /** Answers the ids of the new slides. */
    insertSlides(source: Blob, { formatting, ...options }: InsertSlidesOptions = {}): Promise<readonly string[]> {
      writable()
      return imports.reuseSlides(source, formatting === 'useDestinationTheme' ? 'destination' : 'source', options)
    },
    applyTheme(source: Blob): Promise<void> {
      writable()
      return imports.applyTheme(source)
    },
    exportPdf: (options?: { readonly signal?: AbortSignal }): Promise<Blob> => files.exportFile('pdf', options),
    /** A presentation for each of the slides; the selected ones unless given. */
    async exportSlidesIndividually(indexes: readonly number[] = selectedIndexes()): Promise<readonly Blob[]> {
      const made: Blob[] = []
      for (const id of idsAt(indexes)) made.push(await files.exportSlides([id]))
      return made
    },
    /** False when there is no such place. */
    scrollToLocator(locator: DeckLocator, highlights?: readonly LocatorHighlight[]): boolean {
      const found = deck.document.value && locatorSelection(deck.document.value, locator, highlights)
      if (!found?.slideId) return false
      regions.isSorting.value = false
      if (found.slideId !== selection.slide.value?.id) selection.selectSlide(found.slideId)
      const { tableCellSelection: cell } = found
      if (cell) selection.selectCells(cell.elementId, cell.anchorRow, cell.anchorColumn)
      else selection.select(found.elementIds, { single: true })
      return true
    },
    getSlideViewMode: () => (regions.isSorting.value ? 'all' : 'single'),
    setSlideViewMode: (mode: string) => void (regions.isSorting.value = mode === 'all'),
  }
}
