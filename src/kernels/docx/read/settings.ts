import type { DocumentProtection, NoteSeparators, WordSettings } from '@/word/model'
import { childOf, childrenNamed, isOn, numberOf, pointsOf, switchOf, valueOf, type XmlElement } from '../xml/element'
import { defined } from './formats'
import { readNoteSettings } from './section'

export function readSettings(
  root: XmlElement | undefined,
  separators: { readonly footnotes?: NoteSeparators; readonly endnotes?: NoteSeparators },
): WordSettings {
  const compat = childOf(root, 'w:compat')
  const mode = childrenNamed(compat, 'w:compatSetting').find(
    (setting) => setting.attributes['w:name'] === 'compatibilityMode',
  )
  return defined<WordSettings>({
    defaultTabStopPt: pointsOf(valueOf(root, 'w:defaultTabStop')) ?? 36,
    compatibilityMode: numberOf(mode?.attributes['w:val']),
    characterSpacingControl: valueOf(root, 'w:characterSpacingControl'),
    doNotUseHTMLParagraphAutoSpacing: switchOf(compat, 'w:doNotUseHTMLParagraphAutoSpacing'),
    allowSpaceOfSameStyleInTable: switchOf(compat, 'w:allowSpaceOfSameStyleInTable'),
    doNotUseIndentAsNumberingTabStop: switchOf(compat, 'w:doNotUseIndentAsNumberingTabStop'),
    balanceSingleByteDoubleByteWidth: switchOf(compat, 'w:balanceSingleByteDoubleByteWidth'),
    useWord97LineBreakRules: switchOf(compat, 'w:useWord97LineBreakRules'),
    doNotTrackMoves: switchOf(root, 'w:doNotTrackMoves'),
    doNotTrackFormatting: switchOf(root, 'w:doNotTrackFormatting'),
    revisionView: readView(childOf(root, 'w:revisionView')),
    eastAsianLanguage: childOf(root, 'w:themeFontLang')?.attributes['w:eastAsia'],
    footnoteSettings: readNoteSettings(childOf(root, 'w:footnotePr')),
    endnoteSettings: readNoteSettings(childOf(root, 'w:endnotePr')),
    footnoteSeparators: separators.footnotes,
    endnoteSeparators: separators.endnotes,
    __autoHyphenation: switchOf(root, 'w:autoHyphenation'),
  })
}

function readView(element: XmlElement | undefined): WordSettings['revisionView'] {
  const shown = (name: string) => {
    const value = element?.attributes[name]
    return value === undefined ? undefined : isOn(value)
  }
  return (
    element &&
    defined({
      markup: shown('w:markup'),
      comments: shown('w:comments'),
      insDel: shown('w:insDel'),
      formatting: shown('w:formatting'),
    })
  )
}

const MODES: Readonly<Record<string, DocumentProtection['mode']>> = {
  readOnly: 'readOnly',
  comments: 'comments',
  trackedChanges: 'trackedChanges',
  forms: 'forms',
}

export function readProtection(root: XmlElement | undefined): DocumentProtection | undefined {
  const element = childOf(root, 'w:documentProtection')
  if (!element) return undefined
  const { attributes } = element
  return defined<DocumentProtection>({
    mode: MODES[attributes['w:edit'] ?? ''] ?? 'none',
    enforcement: isOn(attributes['w:enforcement'] ?? '0'),
    formatting: attributes['w:formatting'] === undefined ? undefined : isOn(attributes['w:formatting']),
    hash: attributes['w:hashValue'] ?? attributes['w:hash'],
    salt: attributes['w:saltValue'] ?? attributes['w:salt'],
    algorithm: attributes['w:algorithmName'] ?? attributes['w:cryptAlgorithmSid'],
    spinCount: numberOf(attributes['w:spinCount'] ?? attributes['w:cryptSpinCount']),
  })
}
