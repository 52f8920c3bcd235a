import {
  childrenOf,
  detectCitationManagerField,
  type GeneratedListMembership,
  type InlineNode,
  parseFieldInstruction,
  FieldSwitches,
  mergeTabStops,
  type ParagraphBlock,
  resolveStyle,
  type WordBlock,
  type WordStyle,
} from '@/word/model'
import type { MarkerNode } from './inline'

type Kind = GeneratedListMembership['kind']

function kindOf(instruction: string): Kind | undefined {
  const { fieldType, tokens } = parseFieldInstruction(instruction)
  if (fieldType === 'INDEX') return 'index'
  if (fieldType === 'TOA') return 'tableOfAuthorities'
  if (detectCitationManagerField(instruction)?.role === 'bibliography') return 'bibliography'
  if (fieldType !== 'TOC') return undefined
  const switches = new FieldSwitches(tokens)
  const label = switches.argument('c') ?? switches.argument('a')
  if (label === undefined) return 'tableOfContents'
  return /table|tabelle|tableau|表/i.test(label) ? 'listOfTables' : 'listOfFigures'
}

/** Whether a paragraph is the title of a table of contents, which lists no titles of its kind. */
export const isListTitle = ({ styleId = '' }: ParagraphBlock): boolean =>
  /^(TOC-?Heading|Inhaltsverzeichnisberschrift)/i.test(styleId)

/** The paragraph before a list, when its style says that it is the list's title. */
function titleBefore(blocks: readonly WordBlock[], index: number): Pick<GeneratedListMembership, 'titleBlockId'> {
  // Columns of an index begin below its title.
  const before = blocks[blocks[index - 1]?.type === 'sectionBreak' ? index - 2 : index - 1]
  return before?.type === 'paragraph' && isListTitle(before) ? { titleBlockId: before.id } : {}
}

/** How page numbers stand at the last tab stop of an entry, when that isn't the usual way: at the right. */
export function pageNumberAlignment(
  { styleId, format }: ParagraphBlock,
  styles: readonly WordStyle[],
): Pick<GeneratedListMembership, 'pageNumberAlignment'> {
  const inherited = resolveStyle(styles, styleId)?.paragraphFormat?.tabStops
  const last = mergeTabStops(inherited, format.tabStops).findLast((stop) => stop.alignment !== 'bar')
  return last && last.alignment !== 'right' ? { pageNumberAlignment: last.alignment } : {}
}

interface OpenField {
  readonly start: ParagraphBlock
  instruction: string
  hasResult: boolean
}

/**
 * Marks the paragraphs of lists that a field generates. Such a field begins in the list's first paragraph and ends in its
 * last or just behind it.
 */
export function markGeneratedLists(blocks: readonly WordBlock[], styles: readonly WordStyle[]): WordBlock[] {
  const out = blocks.slice()
  const open: OpenField[] = []
  let list: GeneratedListMembership | undefined
  let listField: OpenField | undefined
  let ended: string | undefined
  for (const [index, block] of blocks.entries()) {
    if (ended !== undefined) {
      out[index] = { ...out[index]!, generatedListEnd: ended }
      ended = undefined
    }
    if (block.type !== 'paragraph') continue
    let closes = false
    let hasContentBefore = false
    const visit = (nodes: readonly InlineNode[]) => {
      for (const node of nodes) {
        const { fieldCharType, instruction } = node as MarkerNode
        const field = open.at(-1)
        if (node.sourceType === 'complexField' && node.type === 'inlineGroup') {
          if (fieldCharType === 'begin') open.push({ start: block, instruction: '', hasResult: false })
          else if (fieldCharType === 'separate' && field) {
            field.hasResult = true
            const kind = list ? undefined : kindOf(field.instruction)
            if (kind) {
              listField = field
              list = {
                id: `word-list-${block.id}`,
                kind,
                instruction: field.instruction.trim(),
                ...titleBefore(blocks, index),
                ...pageNumberAlignment(block, styles),
              }
            }
          } else if (fieldCharType === 'end' && open.pop() === listField && listField) closes = true
        } else if (node.sourceType === 'instruction') {
          if (field && !field.hasResult) field.instruction += instruction ?? ''
        } else if (node.type === 'field' && !list && kindOf(node.instruction)) {
          // The whole list stands in this paragraph.
          list = {
            id: `word-list-${block.id}`,
            kind: kindOf(node.instruction)!,
            instruction: node.instruction.trim(),
            ...titleBefore(blocks, index),
            ...pageNumberAlignment(block, styles),
          }
          closes = true
          hasContentBefore = true
        } else {
          if (!closes && (node.type === 'text' ? node.text !== '' : !childrenOf(node))) hasContentBefore = true
          visit(childrenOf(node) ?? [])
        }
      }
    }
    visit(block.children)
    if (!list) continue
    if (!closes) out[index] = { ...block, generatedList: list }
    else {
      // A paragraph that holds nothing but the field's end follows the list.
      if (hasContentBefore || listField?.start === block) {
        out[index] = { ...block, generatedList: list }
        ended = list.id
      } else out[index] = { ...block, generatedListEnd: list.id }
      list = undefined
      listField = undefined
    }
  }
  return out
}
