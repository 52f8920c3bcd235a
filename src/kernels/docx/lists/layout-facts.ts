import type { NumberingDefinition, ParagraphBlock, WordDocument } from '@/word/model'
import { paragraphsOf } from '@/word/model'
import type { ReviewNumberingParagraph, StyleSourceFacts } from '@/word/session/model'
import { ListCounter, type ListDefinition, ListSheet } from './labels'

/** Styles of the entries of generated lists, and the indents that some styles state in characters. */
export function layoutStyleSource({ blocks, styles }: WordDocument): StyleSourceFacts {
  const paragraphs: Record<string, string> = {}
  for (const block of blocks) {
    if (block.type !== 'paragraph' || !block.generatedList || block.sourcePath === undefined) continue
    if (block.styleId !== undefined) paragraphs[block.sourcePath] = block.styleId
  }
  const facts: Record<string, { characterHundredths?: number; fallbackTwips?: number }> = {}
  for (const { id, paragraphFormat } of styles) {
    const characters = paragraphFormat?.__firstLineIndentChars
    if (characters === undefined || characters >= 0) continue
    const left = paragraphFormat?.leftIndentPt
    facts[id] = {
      characterHundredths: Math.round(-characters * 100),
      ...(left !== undefined && { fallbackTwips: Math.round(left * 20) }),
    }
  }
  return { supported: true, paragraphs, styles: facts }
}

/** The markers of lists as a reader sees them from whom some paragraphs are hidden. */
export function reviewNumbering(
  definitions: readonly NumberingDefinition[],
  paragraphs: readonly ReviewNumberingParagraph[],
  excluded: readonly string[],
): Record<string, string> {
  const sheet = new ListSheet(definitions, [])
  const counter = new ListCounter(sheet)
  const hidden = new Set(excluded)
  const markers: Record<string, string> = {}
  for (const paragraph of paragraphs) {
    if (hidden.has(paragraph.id)) continue
    const { numbering } = paragraph
    // A list that comes from the paragraph's style stands in its label only.
    const bound =
      paragraph.listId === undefined && numbering ? { listId: numbering.id, listLevel: numbering.level } : {}
    const binding = sheet.binding({ ...paragraph, ...bound, type: 'paragraph', children: [] } as ParagraphBlock)
    if (binding) markers[paragraph.id] = counter.marker(binding, counter.next(binding))
  }
  return markers
}

/** Those paragraphs whose list restarts with them only to go on with the number that it would give them anyway. */
export function automaticListStarts(document: WordDocument, ids: readonly string[]): string[] {
  const wanted = new Set(ids)
  const sheet = new ListSheet(document.numberingDefinitions, document.styles)
  const plain = new ListCounter(sheet)
  const found: string[] = []
  const started = new Set<string>()
  for (const paragraph of paragraphsOf(document)) {
    const binding = sheet.binding(paragraph)
    if (!binding) continue
    const { definition, level } = binding
    const override = definition.__startOverrides?.[level.level]
    const isFirst = !started.has(definition.id)
    started.add(definition.id)
    const { __startOverrides: _, ...rest } = definition as ListDefinition
    const values = plain.next({ definition: rest, level })
    if (isFirst && override !== undefined && wanted.has(paragraph.id) && values[level.level] === override)
      found.push(paragraph.id)
  }
  return found
}
