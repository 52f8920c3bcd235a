import { EditablePart, newEditableElement, readXmlElement, XmlScanner } from '@/ooxml'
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

interface Step {
  /** Empty for names without one. */
  readonly namespace: string
  readonly localName: string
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
    const namespace = prefix === undefined ? '' : namespaces.get(prefix)
    if (localName === undefined || namespace === undefined) return undefined
    steps.push({ namespace, localName, isAttribute: at !== undefined, place: Number(place) })
  }
  return steps
}

/** The prefixes of these namespaces: the part's own, or others that it doesn't have. What has no namespace has none. */
function prefixesFor(xml: string, steps: readonly Step[]): Readonly<Record<string, string>> {
  const declared = new Map(
    [...xml.matchAll(/\sxmlns:([\w.-]+)\s*=\s*(["'])(.*?)\2/g)].map(([, one, , uri]) => [uri!, one!]),
  )
  const used = new Set(steps.map(({ namespace }) => namespace).filter(Boolean))
  return { none: '', ...Object.fromEntries([...used].map((uri, index) => [uri, declared.get(uri) ?? `bound${index}`])) }
}

/** The part with another value at the end of a path. What holds no plain text there stays as it is. */
function withValue(xml: string, steps: readonly Step[], valueFor: (before: string) => string): string {
  const prefixes = prefixesFor(xml, steps)
  const scanner = new XmlScanner(xml, { prefixes })
  while (scanner.next() && scanner.kind !== 'start');
  const part = new EditablePart(xml, readXmlElement(scanner))
  let at = part.root
  for (const [index, { namespace, localName, isAttribute, place }] of steps.entries()) {
    const isLast = index === steps.length - 1
    const prefix = prefixes[namespace]
    const name = prefix ? `${prefix}:${localName}` : localName
    if (index === 0) {
      if (at.name !== name) return xml
      continue
    }
    if (isAttribute) {
      const { [name]: before } = at.attributes
      if (!isLast || before === undefined) return xml
      at.set(name, valueFor(before))
      return part.write()
    }
    const matches = at.all(name)
    const found = matches[place - 1]
    if (found) {
      at = found
      continue
    }
    if (!isLast || matches.length !== place - 1) return xml
    const isDeclared = !prefix || at.name.startsWith(`${prefix}:`) || xml.includes(`xmlns:${prefix}`)
    at.insert(newEditableElement(name, isDeclared ? {} : { [`xmlns:${prefix}`]: namespace }, [], valueFor('')))
    return part.write()
  }
  // Text with formats is kept as a whole document in there.
  if (at.children.length > 0 || /^\s*</.test(at.text)) return xml
  at.setText(valueFor(at.text))
  return part.write()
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
    const xml = new XmlScanner(file.load(path) ?? '')
    while (xml.next() && xml.kind !== 'start');
    return xml.localName === root.localName && (xml.namespace ?? '') === root.namespace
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
