/*
 * Finds the citation and bibliography fields of a document and recovers the works they name. The
 * manager detected for a field decides the route: embedded JSON for Zotero and Mendeley, embedded
 * XML for EndNote, and otherwise a lookup of parsed source ids in the document's library.
 * scanCitationFields applies this to the inline nodes, and summarizeDocumentCitations reshapes the
 * scan and adds the generated bibliography lists.
 */
import { parseXmlString } from '@/ooxml'
import type { WordDocument } from '../records/document'
import { collectGeneratedLists } from '../generated-list'
import type { FieldNode } from '../records/inline'
import { inlineText } from '../text/text'
import { walkInlineNodes } from '../text/walk'
import { parseCitationField } from './cluster'
import { parseEndnoteXmlSources, textOfXml, xmlAt } from './endnote'
import { type CitationFieldOrigin, detectCitationManagerField, isManagedBibliography } from './manager'
import type { CitationSource } from './source'

type Fields = Readonly<Record<string, unknown>>
const isRecord = (value: unknown): value is Fields => typeof value === 'object' && value !== null

/** The works that the field of another program carries along. */
function carriedWorks(instruction: string): CitationSource[] | undefined {
  let data: unknown
  try {
    // Cuts from the first opening to the last closing brace, leaving out the field's words around
    // the JSON. With no braces the slice is empty, so parsing throws and the result is undefined.
    data = JSON.parse(instruction.slice(instruction.indexOf('{'), instruction.lastIndexOf('}') + 1))
  } catch {
    return undefined
  }
  const items = isRecord(data) ? data['citationItems'] : undefined
  if (!Array.isArray(items)) return undefined
  // Items without embedded data are skipped, so the list may be empty, which differs from
  // undefined for a field with no item list.
  return items.flatMap((item: unknown) => {
    const work = isRecord(item) ? item['itemData'] : undefined
    if (!isRecord(work)) return []
    // The overrides follow the spread so that id and type end up as strings even where the data
    // holds numbers. The item's id stands in if the work has none.
    return [
      { ...work, id: String(work['id'] ?? (item as Fields)['id'] ?? ''), type: String(work['type'] ?? 'document') },
    ]
  })
}

function endnoteWorks(instruction: string): CitationSource[] | undefined {
  const start = instruction.indexOf('<EndNote')
  if (start < 0) return undefined
  const xml = instruction.slice(start, instruction.lastIndexOf('>') + 1)
  const records = parseEndnoteXmlSources(xml)
  // Full records are preferred; the short Cite elements, with little more than author and year,
  // serve only when no record could be read.
  if (records.length > 0) return records
  try {
    const cites = Array.from(parseXmlString(xml).getElementsByTagName('Cite')).map((cite): CitationSource => {
      const text = (name: string) => textOfXml(xmlAt(cite, name))
      // Number("") is 0, so the date below also requires the year's text to be present. "2020a"
      // gives NaN and no date.
      const year = Number(text('Year'))
      return {
        id: text('RecNum'),
        type: 'document',
        ...(text('Author') && { author: [{ family: text('Author') }] }),
        ...(text('Year') && Number.isInteger(year) && { issued: { 'date-parts': [[year]] } }),
      }
    })
    // Returns undefined instead of an empty list, so callers can tell that nothing was found.
    return cites.length > 0 ? cites : undefined
  } catch {
    return undefined
  }
}

/** The works that a citation in the text names, whoever made its field. Nothing when it doesn't tell. */
export function decodeCitationFieldWorks(
  { instruction }: Pick<FieldNode, 'instruction'>,
  { citationLibrary }: Pick<WordDocument, 'citationLibrary'>,
): readonly CitationSource[] | undefined {
  const origin = detectCitationManagerField(instruction)
  if (origin?.role !== 'citation') return undefined
  if (origin.manager === 'zotero' || origin.manager === 'mendeley') return carriedWorks(instruction)
  if (origin.manager === 'endnote') return endnoteWorks(instruction)
  const sources = (citationLibrary?.sources ?? []) as readonly CitationSource[]
  // Ids missing from the library drop out. If none match, the result is undefined, even though the
  // field does name sources.
  const cited = parseCitationField(instruction)?.items.flatMap(
    ({ sourceId }) => sources.find(({ id }) => id === sourceId) ?? [],
  )
  return cited?.length ? cited : undefined
}

export interface ScannedCitationField {
  readonly field: FieldNode
  readonly blockId: string
  readonly origin: CitationFieldOrigin
  /**
   * Undefined for bibliographies, and for citations whose works couldn't be recovered.
   */
  readonly items: readonly CitationSource[] | undefined
}

/** All citations and lists of works in the text, those of other programs included. */
export function scanCitationFields(document: WordDocument): ScannedCitationField[] {
  const found: ScannedCitationField[] = []
  walkInlineNodes(document.blocks, (field, { id: blockId }) => {
    const origin = field.type === 'field' ? detectCitationManagerField(field.instruction) : undefined
    // The type is tested again so that TypeScript narrows the node to a field for the lines below.
    if (field.type !== 'field' || !origin) return
    found.push({ field, blockId, origin, items: decodeCitationFieldWorks(field, document) })
  })
  return found
}

/** What a document cites, from which sources, and where it lists them. */
export function summarizeDocumentCitations(document: WordDocument) {
  const { citationLibrary: library } = document
  const scanned = scanCitationFields(document)
  // These come from inline fields, so each has exactly one block, unlike the generated lists added
  // further down.
  const bibliographies = scanned
    .filter(({ origin }) => origin.role === 'bibliography')
    .map(({ field, blockId, origin: { manager } }) => ({
      id: field.id,
      manager,
      blockIds: [blockId],
      managed: manager !== 'word',
    }))
  // Word's citations report source ids, which are kept even when the library lacks them. Other
  // managers' citations carry whole works, and that key is absent if nothing was decoded.
  const fields = scanned
    .filter(({ origin }) => origin.role !== 'bibliography')
    .map(({ field, blockId, origin: { manager }, items }) => ({
      id: field.id,
      blockId,
      manager,
      text: inlineText(field.children),
      ...(manager === 'word'
        ? { sourceIds: parseCitationField(field.instruction)?.items.map(({ sourceId }) => sourceId) ?? [] }
        : items && { works: items }),
    }))
  // Lists are gathered separately from the inline scan and appended after its results. If no
  // manager is detected for a list, it counts as Word's.
  const lists = collectGeneratedLists(document).filter(({ kind }) => kind === 'bibliography')
  // Without a library the style falls back to "apa", the sources are empty and the locale key is
  // left out.
  return {
    styleId: library?.styleId ?? 'apa',
    ...(library?.locale && { locale: library.locale }),
    sources: library?.sources ?? [],
    fields,
    bibliographies: [
      ...bibliographies,
      ...lists.map(({ id, blockIds, instruction }) => ({
        id,
        manager: detectCitationManagerField(instruction)?.manager ?? ('word' as const),
        blockIds,
        managed: isManagedBibliography(instruction),
      })),
    ],
  }
}
