import { isEqual } from '@/schema'
import { changeProperties, type EditableElement, writeCoreProperties } from '@/ooxml'
import type { PptxDocument } from '@/presentation/model'
import type { SaveContext } from './part-writer'

/** What people say about a presentation, by the elements that hold it. */
const TOLD = {
  title: 'dc:title',
  subject: 'dc:subject',
  creator: 'dc:creator',
  keywords: 'cp:keywords',
  description: 'dc:description',
  category: 'cp:category',
} as const

/** Who saved the deck and when, how many slides it has, and what else differs from `before`. */
export function writeDocumentProperties(
  save: SaveContext,
  before: PptxDocument,
  deck: PptxDocument,
  modified: string | undefined,
): void {
  const { editor } = save
  const told = deck.properties?.core
  if (told && !isEqual(before.properties?.core, told)) {
    writeCoreProperties(editor, new Map(Object.entries(TOLD).map(([field, name]) => [name, told[field]])))
  }
  if (modified !== undefined) {
    const time = new Map([['dcterms:modified', modified.replace(/\.\d+Z$/, 'Z')]])
    writeCoreProperties(editor, time, { creates: false })
  }
  const counts = {
    'ep:Slides': deck.slides.length,
    'ep:HiddenSlides': deck.slides.filter(({ hidden }) => hidden).length,
    'ep:Notes': deck.slides.filter(({ notes }) => notes !== undefined).length,
  }
  const count = (root: EditableElement) => {
    for (const [name, value] of Object.entries(counts)) root.child(name)?.setText(String(value))
    // The list of titles would have to be the deck's own; without it nobody is misled.
    if (root.isTouched) root.remove('ep:TitlesOfParts', 'ep:HeadingPairs')
  }
  changeProperties(editor, 'extended', count, { creates: false })
}
