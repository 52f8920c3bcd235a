import type { ParagraphBlock } from '../block'
import type { DocxCommand } from '../commands'
import { hasLockedContents } from '../content-control-guard'
import type { WordDocument } from '../document'
import { childrenOf, type InlineNode } from '../inline'
import { inlineNodeLength } from '../text'
import { findParagraph, paragraphsOf } from '../walk'

export type InlineControlTarget = DocxCommand<'checkBox.update'>['target']

/** A box that can be ticked: a form field, a content control, or a symbol that looks like one. */
export interface InlineControl {
  readonly kind: InlineControlTarget['kind']
  readonly target: InlineControlTarget
  readonly checked: boolean
  readonly blockId: string
  readonly offset: number
  readonly length: number
  /** The field, the control's group or the text that holds the symbol. */
  readonly nodeId: string
  readonly locked: boolean
}

interface CheckSymbols {
  readonly unchecked: readonly number[]
  readonly checked: readonly number[]
}

const FONTS: Readonly<Record<string, CheckSymbols>> = {
  wingdings: { unchecked: [0x6f, 0x70, 0x71, 0x72, 0xa8], checked: [0xfd, 0xfe, 0x78] },
  'wingdings 2': { unchecked: [0x2a, 0x30, 0x35, 0xa3], checked: [0x51, 0x52, 0x53, 0x54, 0x55, 0x56] },
}
const UNCHECKED = '☐□▢◻⬜'
const CHECKED = '☑☒✅⮽🗹'

/** Whether a character shows a ticked or an empty box in its font; nothing when it's no box. */
export function symbolCheckState(character: string, fontFamily: string | undefined): boolean | undefined {
  const family = (fontFamily ?? '')
    .trim()
    .replace(/^(["'])(.*)\1$/, '$2')
    .trim()
    .toLowerCase()
  const code = character.codePointAt(0) ?? 0
  const symbol = code >= 0xf000 && code <= 0xf0ff ? code - 0xf000 : code
  const font = FONTS[family]
  if (font && symbol < 0x100) {
    if (font.unchecked.includes(symbol)) return false
    return font.checked.includes(symbol) ? true : undefined
  }
  const first = String.fromCodePoint(code)
  if (UNCHECKED.includes(first)) return false
  return CHECKED.includes(first) ? true : undefined
}

export function collectInlineControls(document: WordDocument, paragraph: ParagraphBlock): InlineControl[] {
  const controls: InlineControl[] = []
  const blockId = paragraph.id
  const contentControls = new Map(document.contentControls.map((control) => [control.id, control]))
  const isParagraphLocked = document.contentControls.some(
    (control) =>
      control.inlineNodeId === undefined && hasLockedContents(control) && control.blockIds?.includes(paragraph.id),
  )
  const walk = (nodes: readonly InlineNode[], from: number, locked: boolean) => {
    let offset = from
    for (const node of nodes) {
      const length = inlineNodeLength(node)
      const control = node.type === 'inlineGroup' ? contentControls.get(node.contentControlId ?? '') : undefined
      const isLocked = locked || (control !== undefined && hasLockedContents(control))
      const place = { blockId, offset, length, nodeId: node.id }
      if (node.type === 'field') {
        const { checkBox, enabled } = node.formField ?? {}
        if (checkBox) {
          const target = { kind: 'formField', fieldId: node.id } as const
          const checked = checkBox.checked ?? checkBox.defaultChecked ?? false
          controls.push({ kind: 'formField', target, checked, ...place, locked: locked || enabled === false })
        }
      } else if (control && (control.type === 'checkBox' || control.checkBox) && control.inlineNodeId === node.id) {
        const target = { kind: 'contentControl', id: control.id } as const
        const checked = control.checkBox?.checked ?? false
        controls.push({ kind: 'contentControl', target, checked, ...place, locked: isLocked })
      } else if (node.type === 'text') {
        let at = offset
        for (const character of node.text) {
          const checked = symbolCheckState(character, node.format.fontFamily ?? node.__wordSymbolSource?.font)
          if (checked !== undefined) {
            const target = { kind: 'symbol', at: { blockId, offset: at } } as const
            controls.push({ kind: 'symbol', target, checked, ...place, offset: at, length: character.length, locked })
          }
          at += character.length
        }
      } else if (length > 0) {
        walk(childrenOf(node) ?? [], offset, isLocked)
      }
      offset += length
    }
  }
  walk(paragraph.children, 0, isParagraphLocked)
  return controls
}

/** The box that a command addresses, as the document holds it now. */
export function findInlineControl(document: WordDocument, target: InlineControlTarget): InlineControl | undefined {
  if (target.kind === 'symbol') {
    const paragraph = target.at && findParagraph(document, target.at.blockId)
    const controls = paragraph ? collectInlineControls(document, paragraph) : []
    return controls.find((control) => control.kind === 'symbol' && control.offset === target.at!.offset)
  }
  const id = target.kind === 'contentControl' ? target.id : target.fieldId
  for (const paragraph of paragraphsOf(document)) {
    const found = collectInlineControls(document, paragraph).find((control) =>
      target.kind === 'contentControl' ? control.target.id === id : control.nodeId === id,
    )
    if (found) return found
  }
  return undefined
}
