/*
 * Gathers the texts on the pages of a drawing with the family, bold and italic they ask for, and
 * hands them page by page to the shared font loader.
 */
import { type DocumentProps, type FontUse, useDocumentFonts } from '@/ui/document'
import type { VsdxElement, VsdxTextFormat } from '../model'
import type { DrawingBinding } from './drawing-binding'

/**
 * Members of groups are collected by recursion into the same `found` array, so the outer call
 * returns one flat list.
 */
function fontUses(elements: readonly VsdxElement[], found: FontUse[] = []): FontUse[] {
  const add = (text: string, { fontFamily: family, bold, italic }: VsdxTextFormat = {}) =>
    found.push({ text, font: { family, bold, italic } })
  for (const element of elements) {
    if (element.kind === 'image') continue
    // Runs win over the plain `text`. A run's own format replaces the element's format as a whole
    // and isn't merged with it.
    if (element.textRuns?.length) {
      for (const run of element.textRuns) add(run.text, run.format ?? element.textFormat)
    } else if (element.text) add(element.text, element.textFormat)
    if (element.kind === 'shape' && element.children) fontUses(element.children, found)
  }
  return found
}

/** Loads the fonts that the texts of a drawing name. `onLoaded` draws the page again. */
export function useDrawingFonts(
  { pages, session }: DrawingBinding,
  props: DocumentProps,
  onLoaded: () => void,
  onError: (error: Error) => void,
): void {
  useDocumentFonts({
    format: 'vsdx',
    session: () => session.value,
    props,
    defaultFamily: () => 'Aptos',
    parts: () => pages.value,
    usesOf: (page) => fontUses(page.elements),
    onLoaded,
    onError,
  })
}
