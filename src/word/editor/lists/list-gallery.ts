import { formatListNumber, type NumberingDefinition, type NumberingLevel } from '@/word/model'
import type { ListKind } from './lists'

export interface ListGroup {
  readonly id: 'recent' | 'document' | 'builtIn'
  readonly definitions: readonly NumberingDefinition[]
}

const LOOK = [
  'format',
  'levelText',
  'start',
  'suffix',
  'alignment',
  'leftIndentPt',
  'hangingIndentPt',
  'tabStopPt',
  'markerFontFamily',
  'markerFontSizePt',
  'markerColor',
  'bulletPictureId',
] as const satisfies readonly (keyof NumberingLevel)[]

/** Two lists that look the same have the same one. */
const lookOf = ({ levels }: NumberingDefinition) => JSON.stringify(levels.map((level) => LOOK.map((key) => level[key])))

/** The definitions of one kind as a picker shows them; a look that stands further up isn't shown again. */
export function groupListDefinitions(
  all: readonly NumberingDefinition[],
  kind: ListKind,
  recentIds: readonly string[],
  activeId?: string,
): readonly ListGroup[] {
  /** The list with the caret stands for those that look the same, else the first one. */
  const differing = (definitions: readonly NumberingDefinition[]) => {
    const shown = new Map<string, NumberingDefinition>()
    for (const definition of definitions) {
      const look = lookOf(definition)
      if (!shown.has(look) || definition.id === activeId) shown.set(look, definition)
    }
    return [...shown.values()]
  }
  const ofKind = all.filter((definition) => definition.kind === kind)
  const recent = differing(recentIds.flatMap((id) => ofKind.find((definition) => definition.id === id) ?? []))
  const recentLooks = new Set(recent.map(lookOf))
  const rest = ofKind.filter((definition) => !recentLooks.has(lookOf(definition)))
  const isOwn = ({ source }: NumberingDefinition) => source === 'document' || source === 'custom'
  const groups: readonly ListGroup[] = [
    { id: 'recent', definitions: recent },
    { id: 'document', definitions: differing(rest.filter(isOwn)) },
    { id: 'builtIn', definitions: differing(rest.filter((definition) => !isOwn(definition))) },
  ]
  return groups.filter(({ definitions }) => definitions.length)
}

/** Three lines as a small sample: of the first levels, or of the one shown. The indent is in CSS pixels. */
export function listPreview(
  { kind, levels }: NumberingDefinition,
  shown = 0,
): { readonly marker: string; readonly indent: number }[] {
  return [0, 1, 2].map((line) => {
    const index = kind === 'multilevel' ? line : shown
    const level = levels.find((one) => one.level === index) ?? levels[0]
    const marker = (level?.levelText || '•').replace(/%(\d)/g, (_, digit: string) => {
      const named = levels.find((one) => one.level === Number(digit) - 1) ?? level
      return formatListNumber(kind === 'multilevel' ? 1 : line + 1, named?.format ?? 'decimal')
    })
    return { marker, indent: index * 12 }
  })
}
