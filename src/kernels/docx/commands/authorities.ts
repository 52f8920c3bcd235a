import { KernelFailure } from '@/kernels/frame'
import {
  FieldSwitches,
  type GeneratedList,
  type ParagraphBlock,
  type ParagraphFormat,
  paragraphText,
  tokenizeFieldInstruction,
  walkInlineNodes,
} from '@/word/model'
import type { DocumentEdit } from '../edit/document-edit'
import { listOf, placeList, replaceEntries, styleNamed } from '../edit/generated-list'
import { textWidthAt } from '../edit/text-width'
import type { CommandFamily } from './family'

const CATEGORIES = [
  'Cases',
  'Statutes',
  'Other Authorities',
  'Rules',
  'Treatises',
  'Regulations',
  'Constitutional Provisions',
]

const NOTHING_FOUND = 'No table of authorities entries found.'

/** The long forms of all citations by category, in alphabetical order. */
function authorities(edit: DocumentEdit): Map<number, string[]> {
  const byShort = new Map<string, { category: number; text: string }>()
  walkInlineNodes(edit.blocks.blocks, (node, paragraph) => {
    if (node.type !== 'field' || paragraph.generatedList) return
    const tokens = tokenizeFieldInstruction(node.instruction)
    if (tokens[0]?.toUpperCase() !== 'TA') return
    const switches = new FieldSwitches(tokens)
    const long = switches.argument('l')
    const short = switches.argument('s') ?? long
    if (short === undefined) return
    const known = byShort.get(short)
    const category = Number(switches.argument('c')) || known?.category || 1
    // Later marks of the same work give its short form only.
    if (!known || long !== undefined) byShort.set(short, { category, text: long ?? known?.text ?? short })
  })
  const found = new Map<number, string[]>()
  for (const { category, text } of byShort.values()) found.set(category, [...(found.get(category) ?? []), text])
  for (const [category, texts] of found)
    found.set(
      category,
      texts.toSorted((a, b) => a.localeCompare(b, 'en')),
    )
  return found
}

type Layout = Pick<ParagraphFormat, 'tabStops'>

function entriesOf(
  edit: DocumentEdit,
  category: number,
  texts: readonly string[],
  layout: Layout,
  pages: ReadonlyMap<string, string> = new Map(),
): ParagraphBlock[] {
  const styleId = styleNamed(edit, 'table of authorities', {
    paragraphFormat: { leftIndentPt: 12, firstLineIndentPt: -12, spaceAfterPt: 0 },
  })
  const paragraph = (text: string, style: string, format: Layout): ParagraphBlock => ({
    id: edit.ids.paragraph(),
    type: 'paragraph',
    styleId: style,
    format,
    children: edit.textNodes(text, {}),
  })
  if (texts.length === 0) return [paragraph(NOTHING_FOUND, styleId, {})]
  const heading = styleNamed(edit, 'toa heading', { textFormat: { bold: true }, paragraphFormat: { spaceBeforePt: 6 } })
  return [
    paragraph(CATEGORIES[category - 1] ?? String(category), heading, {}),
    ...texts.map((text) => paragraph(`${text}\t${pages.get(text) ?? '1'}`, styleId, layout)),
  ]
}

/** Makes the entries anew. Only layout knows pages, so known entries keep theirs. */
export function updateAuthorities(edit: DocumentEdit, list: GeneratedList, markDirty?: boolean): void {
  const category = Number(new FieldSwitches(tokenizeFieldInstruction(list.instruction)).argument('c')) || 1
  const old = list.blockIds.map((id) => edit.paragraph(id))
  const pages = new Map(old.map((block) => paragraphText(block).split('\t') as [string, string]))
  const layout = old.find(({ format }) => format.tabStops)?.format.tabStops
  const texts = authorities(edit).get(category) ?? []
  const entries = entriesOf(edit, category, texts, layout ? { tabStops: layout } : {}, pages)
  replaceEntries(edit, list, list.instruction, entries, markDirty)
}

export const authorityCommands: CommandFamily = {
  'authorities.insert'(edit, { afterBlockId, category = 0, usePassim, keepFormatting, tabLeader = 'dot' }) {
    edit.isTracked = false
    const found = authorities(edit)
    const used = category > 0 ? [category] : [...found.keys()].sort((a, b) => a - b)
    const positionPt = textWidthAt(edit, afterBlockId ?? edit.blocks.at(0)!.id) / 20
    const leader = tabLeader === 'none' ? {} : { leader: tabLeader }
    const layout: Layout = { tabStops: [{ positionPt, alignment: 'right', ...leader }] }
    let after = afterBlockId
    for (const one of used.length > 0 ? used : [1]) {
      const instruction = `TOA \\h \\c "${one}"${usePassim ? ' \\p' : ''}${keepFormatting ? '' : ' \\f'}`
      const entries = entriesOf(edit, one, found.get(one) ?? [], layout)
      after = placeList(edit, after, undefined, entries, { kind: 'tableOfAuthorities', instruction }).at(-1)
    }
  },
  'authorities.update'(edit, { listId, markDirty }) {
    edit.isTracked = false
    const list = listOf(edit, listId)
    if (list.kind !== 'tableOfAuthorities') {
      throw new KernelFailure('InvalidArgument', `Generated list ${listId} is no table of authorities.`)
    }
    updateAuthorities(edit, list, markDirty)
  },
}
