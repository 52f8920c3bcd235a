/*
 * Describes a diagram's look and carries part of it to and from attributes of an XML element. The
 * writer turns fields into pairs of name and text, and the reader parses the same names back, with
 * shared key lists deciding how a field is converted. Colours pass through the same normalising in
 * both directions, and maps of colours travel as JSON. A value that can't be used is dropped by
 * itself and leaves the other fields intact.
 */
import type { XmlElement } from '@/ooxml'
import { attributeOf, present } from '../model/diagram-xml'
import { normalizeDiagramColor } from './color-element'

/** Colours for each of a diagram's style labels, such as "node1". */
export type StyleColors = Readonly<Record<string, readonly string[]>>

export interface DiagramScene3d {
  /** A preset such as "isometricTopUp". */
  readonly camera: string
  readonly zoom?: number
  readonly lightRig?: string
  readonly lightDirection?: string
  readonly lightRotation?: number
  /** In degrees. */
  readonly rotation?: { readonly latitude: number; readonly longitude: number; readonly revolution: number }
}

export interface DiagramShape3d {
  readonly material?: string
  readonly extrusionPx?: number
  readonly contourPx?: number
  readonly contourColor?: string
}

export interface DiagramBevel {
  readonly preset: string
  readonly widthPx: number
  readonly heightPx: number
}

/** How a diagram is coloured and drawn. Colours are six hexadecimal digits, sizes are in pixels. */
export interface DrawingmlSmartArtAppearance {
  /**
   * When set, the writer leaves out colors and the three maps by style label.
   */
  readonly colorDefinitionId?: string
  /** The nodes take them in turn. */
  readonly colors?: readonly string[]
  readonly styleFills?: StyleColors
  readonly styleLines?: StyleColors
  readonly styleTextFills?: StyleColors
  /** The labels whose fills are the ends of a range, not colours that alternate. */
  readonly rangeLabels?: readonly string[]
  readonly textColor?: string
  readonly connectionColor?: string
  readonly fontFamily?: string
  readonly fontSize?: number
  readonly minimumFontSize?: number
  readonly textAutoFit?: boolean
  readonly lineWidth?: number
  readonly shadow?: boolean
  /** 0 to 1. */
  readonly transparency?: number
  /**
   * When set, the writer leaves out variant, fillMode and effect.
   */
  readonly quickStyleDefinitionId?: string
  readonly variant?: 'filled' | 'subtle' | 'outline'
  readonly fillMode?: 'solid' | 'gradient'
  readonly effect?: 'none' | 'subtle' | 'moderate' | 'intense'
  /**
   * This and the fields below it are neither written nor read as attributes here.
   */
  readonly bevel?: DiagramBevel
  readonly lineStyleIndex?: number
  readonly fillStyleIndex?: number
  readonly shape3d?: DiagramShape3d
  readonly scene3d?: DiagramScene3d
}

type Key = keyof DrawingmlSmartArtAppearance
type Value = string | undefined

/**
 * The writer and the reader both go by these lists, so a key added to one of them is handled in
 * both directions.
 */
const STYLE_KEYS = ['variant', 'fillMode', 'effect'] as const
const MAP_KEYS = ['styleFills', 'styleLines', 'styleTextFills'] as const
const COLOR_KEYS = ['textColor', 'connectionColor'] as const
const NUMBER_KEYS = ['fontSize', 'minimumFontSize', 'lineWidth', 'transparency'] as const
const FLAG_KEYS = ['textAutoFit', 'shadow'] as const

/**
 * The reader accepts these spellings exactly, so a new value in the types above must be added here
 * too.
 */
export const APPEARANCE_CHOICES = {
  variant: ['filled', 'subtle', 'outline'],
  fillMode: ['solid', 'gradient'],
  effect: ['none', 'subtle', 'moderate', 'intense'],
} as const

/**
 * Keeps the usable colours of each label and drops labels left with none: { node1: ['#4472c4',
 * 'red'], node2: [] } becomes { node1: ['4472C4'] }. With no label left the result is undefined,
 * not an empty map.
 */
export function normalizeStyleColors(value: unknown): StyleColors | undefined {
  if (typeof value !== 'object' || value === null) return undefined
  const entries = Object.entries(value).flatMap(([label, colors]): [string, string[]][] => {
    const valid = Array.isArray(colors) ? colors.flatMap((color) => normalizeDiagramColor(color) ?? []) : []
    return valid.length > 0 ? [[label, valid]] : []
  })
  return entries.length > 0 ? Object.fromEntries(entries) : undefined
}

/** What of an appearance a diagram's own parts don't say already, as attributes. */
export function writeSmartArtAppearanceAttributes(appearance: DrawingmlSmartArtAppearance): [string, string][] {
  // Pairs each key that has a value with its text. The converter can still return undefined to
  // leave the key out.
  const write = (keys: readonly Key[], text: (value: never) => Value): [string, string][] =>
    keys.flatMap((key) => {
      const value = appearance[key]
      // Tests for undefined and null alone, because 0 and false are values to keep: shadow false
      // is written as "0".
      const written = value === undefined || value === null ? undefined : text(value as never)
      return written === undefined ? [] : [[key, written]]
    })
  // Joins to a list such as "4472C4,ED7D31"; an empty one becomes undefined, so no attribute is
  // written.
  const colors = (value: readonly string[]) =>
    value.flatMap((color) => normalizeDiagramColor(color) ?? []).join(',') || undefined
  const map = (value: unknown) => {
    const valid = normalizeStyleColors(value)
    return valid && JSON.stringify(valid)
  }
  return [
    ...(appearance.quickStyleDefinitionId ? [] : write(STYLE_KEYS, String)),
    ...(appearance.colorDefinitionId ? [] : [...write(['colors'], colors), ...write(MAP_KEYS, map)]),
    ...write(COLOR_KEYS, normalizeDiagramColor),
    ...write(['fontFamily', ...NUMBER_KEYS], String),
    ...write(FLAG_KEYS, (value: boolean) => (value ? '1' : '0')),
  ]
}

export function readSmartArtAppearanceAttributes(element: XmlElement): DrawingmlSmartArtAppearance | undefined {
  // The counterpart of write: an absent attribute and one that parse rejects both yield no entry.
  const read = <Result>(keys: readonly string[], parse: (text: string, key: string) => Result | undefined) =>
    keys.flatMap((key): [string, Result][] => {
      const text = attributeOf(element, key)
      const value = text === undefined ? undefined : parse(text, key)
      return value === undefined ? [] : [[key, value]]
    })
  // Works for the keys in STYLE_KEYS alone, as others have no list of choices.
  const choice = (text: string, key: string) =>
    (APPEARANCE_CHOICES[key as keyof typeof APPEARANCE_CHOICES] as readonly string[]).find((one) => one === text)
  const colors = (text: string) => {
    const valid = text.split(',').flatMap((color) => normalizeDiagramColor(color) ?? [])
    return valid.length > 0 ? valid : undefined
  }
  // Blank text is refused before Number sees it, which would make it 0. Flags differ from the
  // rest: text other than "1" or "true" counts as false and is not dropped.
  const fields = [
    ...read(STYLE_KEYS, choice),
    ...read(['colors'], colors),
    ...read(MAP_KEYS, parseStyleColors),
    ...read(COLOR_KEYS, normalizeDiagramColor),
    ...read(['fontFamily'], (text) => text || undefined),
    ...read(NUMBER_KEYS, (text) => (text.trim() && Number.isFinite(Number(text)) ? Number(text) : undefined)),
    ...read(FLAG_KEYS, (text) => /^(?:1|true)$/.test(text)),
  ]
  // Undefined tells the caller that no attribute was usable.
  return fields.length > 0 ? present(Object.fromEntries(fields)) : undefined
}

/**
 * Text that isn't JSON counts as absent, so a damaged attribute doesn't stop the reading.
 */
function parseStyleColors(text: string): StyleColors | undefined {
  try {
    return normalizeStyleColors(JSON.parse(text))
  } catch {
    return undefined
  }
}
