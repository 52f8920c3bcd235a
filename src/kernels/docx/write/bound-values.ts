import {
  appendXmlElementChild,
  escapeXml10Text,
  matchesXmlName,
  parseSourceXmlRanges,
  setXmlAttribute,
  setXmlElementText,
  type XmlExpandedName,
} from '@/ooxml'
import { type ContentControl, contentControlText, findBlock, findInlineNode, type WordDocument } from '@/word/model'
import { childOf, childrenNamed } from '../xml/element'
import type { SaveContext } from './part-writer'

/** Other programs show the bound value in a control, whatever its text says: both must say the same. */

const PROPERTY_PARTS: Readonly<Record<string, readonly string[]>> = {
  '{6C3C8BC8-F283-45AE-878A-BAB7291924A1}': ['core-properties', 'coreProperties'],
  '{6668398D-A668-4E3E-A5EB-62B41D839F1E}': ['extended-properties', 'extendedProperties'],
}

const TEXTUAL: ReadonlySet<string | undefined> = new Set([
  undefined,
  'text',
  'richText',
  'date',
  'dropDownList',
  'comboBox',
  'checkBox',
])

/** Controls of the opened file whose text has changed, with that text. */
function changedControls(now: WordDocument, before: WordDocument): ReadonlyMap<string, string> {
  const known = new Map(before.contentControls.map((control) => [control.id, control]))
  const isSame = now.blocks === before.blocks
  return new Map(
    now.contentControls.flatMap((control) => {
      const old = known.get(control.id)
      if (!old || control.rowIds || (isSame && old === control)) return []
      const text = contentControlText(now, control)
      return text === contentControlText(before, old) ? [] : [[control.id, text] as const]
    }),
  )
}

/** A placeholder that was typed over is text: other programs would select it whole, and replace it. */
export function withoutTypedPlaceholders(now: WordDocument, before: WordDocument): readonly ContentControl[] {
  if (!before.contentControls.some((control) => control.importedShowingPlaceholder)) return now.contentControls
  const changed = changedControls(now, before)
  const known = new Map(before.contentControls.map((control) => [control.id, control]))
  return now.contentControls.map((control) => {
    const { importedShowingPlaceholder, ...rest } = control
    const isTyped = importedShowingPlaceholder && known.get(control.id) === control && changed.get(control.id)
    return isTyped ? rest : control
  })
}

interface Step extends XmlExpandedName {
  readonly isAttribute: boolean
  /** From 1. */
  readonly place: number
}

/** The path from the root element of a part; nothing for expressions that say more than that. */
function stepsOf({ xpath = '', prefixMappings = '' }: NonNullable<ContentControl['binding']>): Step[] | undefined {
  const namespaces = new Map(
    [...prefixMappings.matchAll(/xmlns:([\w.-]+)\s*=\s*(["'])(.*?)\2/g)].map(([, prefix, , uri]) => [prefix!, uri!]),
  )
  const steps: Step[] = []
  for (const step of xpath
    .replace(/^\//, '')
    .replace(/\/text\(\)(\[1\])?$/, '')
    .split('/')) {
    const [, at, prefix, localName, place = '1'] = /^(@)?(?:([\w.-]+):)?([\w.-]+)(?:\[(\d+)\])?$/.exec(step) ?? []
    const namespaceUri = prefix === undefined ? null : namespaces.get(prefix)
    if (localName === undefined || namespaceUri === undefined) return undefined
    steps.push({ namespaceUri, localName, isAttribute: at !== undefined, place: Number(place) })
  }
  return steps
}

/** The part with another value at the end of a path. What holds no plain text there stays as it is. */
function withValue(xml: string, steps: readonly Step[], valueFor: (before: string) => string): string {
  const elements = parseSourceXmlRanges(xml)
  const [first, ...rest] = steps
  let at = elements[0]!
  const elementPath: number[] = []
  if (!first || !matchesXmlName(at, first)) return xml
  for (const [index, step] of rest.entries()) {
    const isLast = index === rest.length - 1
    const selector = { expandedName: at, elementPath }
    if (step.isAttribute) {
      const attribute = at.attributes.find((one) => matchesXmlName(one, step))
      return isLast && attribute ? setXmlAttribute(xml, selector, attribute.name, valueFor(attribute.value)) : xml
    }
    const matches = at.children.filter((child) => matchesXmlName(elements[child]!, step))
    const found = matches[step.place - 1]
    if (found !== undefined) {
      elementPath.push(at.children.indexOf(found))
      at = elements[found]!
      continue
    }
    if (!isLast || matches.length !== step.place - 1) return xml
    const { localName, namespaceUri } = step
    const bindings = [...at.namespaceBindings]
    const prefix = bindings.findLast(([, uri]) => uri === (namespaceUri ?? ''))?.[0]
    const name = prefix ? `${prefix}:${localName}` : localName
    const declared = prefix === undefined && namespaceUri !== null ? ` xmlns="${namespaceUri}"` : ''
    return appendXmlElementChild(xml, selector, `<${name}${declared}>${escapeXml10Text(valueFor(''))}</${name}>`)
  }
  if (at.children.length > 0) return xml
  const before = xml.slice(at.startTagEnd, at.endTagStart)
  // Text with formats is kept as a whole document in there.
  if (/^\s*(?:&lt;|<!\[CDATA\[\s*<)/.test(before)) return xml
  return setXmlElementText(xml, { expandedName: at, elementPath }, valueFor(before))
}

/** The value behind an entry of a control's list. */
function listValue(save: SaveContext, document: WordDocument, control: ContentControl, text: string): string {
  const { inlineNodeId, rootBlockIds = [] } = control
  const holder =
    inlineNodeId === undefined
      ? findBlock(document, rootBlockIds[0] ?? '')
      : findInlineNode(document, inlineNodeId)?.node
  for (let path = holder?.sourcePath; path; path = path.includes('.') ? path.replace(/\.\d+$/, '') : undefined) {
    const element = save.sources.element(path)?.element
    const properties = element && childOf(element, 'w:sdtPr')
    const list = childOf(properties, 'w:dropDownList') ?? childOf(properties, 'w:comboBox')
    const items = childrenNamed(list, 'w:listItem').map(({ attributes }) => attributes)
    if (list) {
      const item = items.find((one) => (one['w:displayText'] ?? one['w:value']) === text)
      return item?.['w:value'] ?? text
    }
  }
  return text
}

/** The part that a binding leads to. */
function storeOf({ file }: SaveContext, storeItemId: string | undefined, root: Step): string | undefined {
  const id = storeItemId?.toUpperCase()
  for (const kind of PROPERTY_PARTS[id ?? ''] ?? []) {
    const path = file.relatedPart(null, kind)
    if (path) return path
  }
  const parts = file
    .loadRelationships(file.mainPart!)
    .flatMap(({ kind, partPath }) => (kind === 'customXml' && partPath ? [partPath] : []))
  const isNamed = (path: string) => {
    const properties = file.relatedPart(path, 'customXmlProps')
    return (
      id !== undefined &&
      file
        .load(properties ?? '')
        ?.toUpperCase()
        .includes(`"${id}"`)
    )
  }
  const hasRoot = (path: string) => {
    const element = parseSourceXmlRanges(file.load(path) ?? '<none/>')[0]
    return element !== undefined && matchesXmlName(element, root)
  }
  // Some programs leave the number out, or change it.
  return parts.find(isNamed) ?? parts.find(hasRoot)
}

/** Writes what was typed in bound controls to where they are bound. */
export function writeBoundValues(save: SaveContext, document: WordDocument, original: WordDocument): void {
  const bound = document.contentControls.filter(({ binding, type }) => binding?.xpath && TEXTUAL.has(type))
  if (bound.length === 0) return
  const changed = changedControls(document, original)
  for (const control of bound) {
    const text = changed.get(control.id)
    const steps = text === undefined ? undefined : stepsOf(control.binding!)
    const path = steps && storeOf(save, control.binding!.storeItemId, steps[0]!)
    const xml = path && save.editor.text(path)
    if (text === undefined || !steps || !path || !xml) continue
    const written = withValue(xml, steps, (before) => {
      if (control.checkBox) {
        const isOn = control.checkBox.checked === true
        return /^[01]$/.test(before) ? String(Number(isOn)) : String(isOn)
      }
      if (control.type === 'dropDownList' || control.type === 'comboBox') {
        return listValue(save, document, control, text)
      }
      return control.importedShowingPlaceholder ? '' : text
    })
    if (written !== xml) save.editor.write(path, written)
  }
}
