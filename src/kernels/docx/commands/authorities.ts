/*
 * Gathers the works cited by the TA fields of a document and turns them into tables of
 * authorities, one list for each category. Both commands go through `authorities`, which scans the
 * text and groups the works, and `entriesOf`, which makes the paragraphs. Inserting places new
 * lists one behind the other with page "1" throughout; updating replaces the entries of one list,
 * with page labels taken from the caller or from the old entries. The category and the wish for
 * "passim" are kept in the list's field instruction, so an update reads them back from there.
 */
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
import { lastBlockId, listOf, placeList, replaceEntries, styleNamed } from '../edit/generated-list'
import { textWidthAt } from '../edit/text-width'
import type { CommandFamily } from './family'

/**
 * The place in this array is the category number less one: 1 is "Cases", 7 is "Constitutional
 * Provisions". Changing the order would put wrong headings over existing lists.
 */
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

interface Authority {
  readonly category: number
  readonly text: string
  /** Of the fields that cite it. */
  readonly fieldIds: readonly string[]
}

/** The long forms of all citations by category, in alphabetical order. */
function authorities(edit: DocumentEdit): Map<number, Authority[]> {
  // Keyed by short form, which is what ties a later mark to the work that an earlier one
  // introduced.
  const byShort = new Map<string, Authority>()
  walkInlineNodes(edit.blocks.blocks, (node, paragraph) => {
    // Fields inside a generated list are passed over, so a list can't cite itself.
    if (node.type !== 'field' || paragraph.generatedList) return
    const tokens = tokenizeFieldInstruction(node.instruction)
    if (tokens[0]?.toUpperCase() !== 'TA') return
    const switches = new FieldSwitches(tokens)
    const long = switches.argument('l')
    // A mark without a short form is known by its long one; a mark with neither is dropped.
    const short = switches.argument('s') ?? long
    if (short === undefined) return
    const known = byShort.get(short)
    // The mark's own category comes first, then that of the earlier mark, then 1. A missing or
    // zero `\c` counts as not given.
    const category = Number(switches.argument('c')) || known?.category || 1
    // Later marks of the same work give its short form only.
    const work = known && long === undefined ? known : { category, text: long ?? known?.text ?? short }
    // If a mark with short form "Roe" comes first and one with a long form follows, the work takes
    // the long text and keeps the ids of both fields.
    byShort.set(short, { ...work, fieldIds: [...(known?.fieldIds ?? []), node.id] })
  })
  const found = new Map<number, Authority[]>()
  // Sorting before grouping leaves each category in alphabetical order without a sort of its own.
  for (const one of [...byShort.values()].sort((a, b) => a.text.localeCompare(b.text, 'en'))) {
    found.set(one.category, [...(found.get(one.category) ?? []), one])
  }
  return found
}

type Layout = Pick<ParagraphFormat, 'tabStops'>

function entriesOf(
  edit: DocumentEdit,
  category: number,
  cited: readonly Authority[],
  layout: Layout,
  pages: ReadonlyMap<string, string> = new Map(),
): ParagraphBlock[] {
  // The indents cancel out on the first line, which starts at 0 pt; wrapped lines start at 12 pt.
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
  if (cited.length === 0) return [paragraph(NOTHING_FOUND, styleId, {})]
  const heading = styleNamed(edit, 'toa heading', { textFormat: { bold: true }, paragraphFormat: { spaceBeforePt: 6 } })
  // A category beyond the seven named ones has its number as heading, such as "8". A work without
  // a known page is given "1".
  return [
    paragraph(CATEGORIES[category - 1] ?? String(category), heading, {}),
    ...cited.map(({ text }) => paragraph(`${text}\t${pages.get(text) ?? '1'}`, styleId, layout)),
  ]
}

/** Works on as many pages are cited "passim" when the field asks for it. */
const PASSIM = 5

/** The pages of each work, by its text. */
function pagesOf(cited: readonly Authority[], resolved: ReadonlyMap<string, string>, usePassim: boolean) {
  // Labels keep the order of the citing fields and lose duplicates: 3, 3, 7 becomes "3, 7". Five
  // different labels become "passim" if that is asked for; five equal ones don't.
  const pages = cited.map(({ text, fieldIds }) => {
    const known = [...new Set(fieldIds.flatMap((id) => resolved.get(id) ?? []))]
    return [text, usePassim && known.length >= PASSIM ? 'passim' : known.join(', ')] as const
  })
  // Works without a label are left out, so that `entriesOf` falls back to "1" instead of printing
  // nothing.
  return new Map(pages.filter(([, text]) => text))
}

/** Makes the entries anew. Only layout knows pages, so known entries keep theirs unless new ones are given. */
export function updateAuthorities(
  edit: DocumentEdit,
  list: GeneratedList,
  markDirty?: boolean,
  resolved?: ReadonlyMap<string, string>,
): void {
  const switches = new FieldSwitches(tokenizeFieldInstruction(list.instruction))
  const category = Number(switches.argument('c')) || 1
  // Read before the entries are replaced, since both the tab stops and the old page labels come
  // from these paragraphs.
  const old = list.blockIds.map((id) => edit.paragraph(id))
  const layout = old.find(({ format }) => format.tabStops)?.format.tabStops
  const cited = authorities(edit).get(category) ?? []
  // Without new labels, an old entry "A v. B\t3" gives the page "3" for the text "A v. B". A work
  // whose text has changed no longer matches and starts again at "1".
  const pages = resolved
    ? pagesOf(cited, resolved, switches.has('p'))
    : new Map(old.map((block) => paragraphText(block).split('\t') as [string, string]))
  const entries = entriesOf(edit, category, cited, layout ? { tabStops: layout } : {}, pages)
  replaceEntries(edit, list, list.instruction, entries, markDirty)
}

export const authorityCommands = {
  'authorities.insert'(
    edit,
    { afterBlockId = lastBlockId(edit), category = 0, usePassim, keepFormatting, tabLeader = 'dot' },
  ) {
    edit.isTracked = false
    const found = authorities(edit)
    // Category 0 stands for every category that is cited, in ascending order.
    const used = category > 0 ? [category] : [...found.keys()].sort((a, b) => a - b)
    // The width comes in twentieths of a point: 9360 gives a tab stop at 468 pt, the right edge of
    // the text.
    const positionPt = textWidthAt(edit, afterBlockId ?? edit.blocks.at(0)!.id) / 20
    const leader = tabLeader === 'none' ? {} : { leader: tabLeader }
    const layout: Layout = { tabStops: [{ positionPt, alignment: 'right', ...leader }] }
    let after: string | null | undefined = afterBlockId
    // With nothing cited, a list for category 1 is still placed, and it holds the message that no
    // entries were found.
    for (const one of used.length > 0 ? used : [1]) {
      // For category 2 with passim and without kept formatting this gives `TOA \h \c "2" \p \f`.
      const instruction = `TOA \\h \\c "${one}"${usePassim ? ' \\p' : ''}${keepFormatting ? '' : ' \\f'}`
      const entries = entriesOf(edit, one, found.get(one) ?? [], layout)
      after = placeList(edit, after, undefined, entries, { kind: 'tableOfAuthorities', instruction }).at(-1)
    }
  },
  'authorities.update'(edit, { listId, markDirty, resolvedPages }) {
    edit.isTracked = false
    const list = listOf(edit, listId)
    if (list.kind !== 'tableOfAuthorities') {
      throw new KernelFailure('InvalidArgument', `Generated list ${listId} is no table of authorities.`)
    }
    // Leaving out `resolvedPages` keeps the old labels, but an empty array is still a set of new
    // labels and puts every entry back to "1".
    const resolved = resolvedPages && new Map(resolvedPages.map(({ fieldId, pageLabel }) => [fieldId, pageLabel]))
    updateAuthorities(edit, list, markDirty, resolved)
  },
} satisfies CommandFamily
