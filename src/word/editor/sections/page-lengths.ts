import { computed, ref, type ComputedRef, type Ref } from 'vue'
import type { WordSection } from '@/word/model'
import type { DocxEditorController } from '../editor-context'
import type { SectionPatch } from './page-presets'

/** CSS pixels. */
export const LENGTH_UNITS = { cm: 96 / 2.54, mm: 96 / 25.4, in: 96, pt: 96 / 72 } as const
export type LengthUnit = keyof typeof LENGTH_UNITS

export const PAGE_LENGTHS = ['marginTop', 'marginBottom', 'marginLeft', 'marginRight', 'columnGap'] as const
export type PageLength = (typeof PAGE_LENGTHS)[number]

/** Margins and the room between columns, as they are typed. */
export interface DocxPageLengths {
  readonly pageLengthsOpen: Ref<boolean>
  readonly pageLengthUnit: Ref<LengthUnit>
  readonly pageLengths: Ref<Readonly<Record<PageLength, string>>>
  readonly pageLengthsValid: ComputedRef<boolean>
  openPageLengths(): void
  /** The lengths stay, written in another unit. */
  selectPageLengthUnit(unit: LengthUnit): void
  savePageLengths(): void
}

/** The widest margin that word processors take: 22 inches. */
const MOST = 22 * 96

const storedLengths = ({ pageMargins, columnGap }: WordSection): Record<PageLength, number> => ({
  marginTop: pageMargins?.top ?? 96,
  marginBottom: pageMargins?.bottom ?? 96,
  marginLeft: pageMargins?.left ?? 96,
  marginRight: pageMargins?.right ?? 96,
  columnGap: columnGap ?? 48,
})
const written = (pixels: number, unit: LengthUnit) => String(Math.round((pixels / LENGTH_UNITS[unit]) * 100) / 100)

export function readLength(text: string, unit: LengthUnit): number | undefined {
  const value = Number(text.trim().replace(',', '.'))
  const pixels = value * LENGTH_UNITS[unit]
  return text.trim() && Number.isFinite(pixels) && pixels >= 0 && pixels <= MOST ? pixels : undefined
}

const each = <Value>(make: (key: PageLength) => Value) =>
  Object.fromEntries(PAGE_LENGTHS.map((key) => [key, make(key)])) as Record<PageLength, Value>

export function useDocxPageLengths(editor: DocxEditorController): DocxPageLengths {
  const pageLengthsOpen = ref(false)
  const pageLengthUnit = ref<LengthUnit>('cm')
  const pageLengths = ref<Readonly<Record<PageLength, string>>>(each(() => ''))
  let opened = pageLengths.value
  const read = computed(() => each((key) => readLength(pageLengths.value[key], pageLengthUnit.value)))
  return {
    pageLengthsOpen,
    pageLengthUnit,
    pageLengths,
    pageLengthsValid: computed(() => {
      const { pageSize } = editor.activeSection.value
      const { marginLeft = 0, marginRight = 0, marginTop = 0, marginBottom = 0 } = read.value
      const isWithin = (a: number, b: number, room = Infinity) => a + b < room - LENGTH_UNITS.cm
      return (
        PAGE_LENGTHS.every((key) => read.value[key] !== undefined) &&
        isWithin(marginLeft, marginRight, pageSize?.width) &&
        isWithin(marginTop, marginBottom, pageSize?.height)
      )
    }),
    openPageLengths() {
      if (editor.readonlySurface.value) return
      const lengths = storedLengths(editor.activeSection.value)
      pageLengths.value = opened = each((key) => written(lengths[key], pageLengthUnit.value))
      pageLengthsOpen.value = true
    },
    selectPageLengthUnit(unit) {
      const convert = (lengths: Readonly<Record<PageLength, string>>) =>
        each((key) => {
          const pixels = readLength(lengths[key], pageLengthUnit.value)
          return pixels === undefined ? lengths[key] : written(pixels, unit)
        })
      opened = convert(opened)
      pageLengths.value = convert(pageLengths.value)
      pageLengthUnit.value = unit
    },
    savePageLengths() {
      // What wasn't touched keeps its exact length.
      const changed = PAGE_LENGTHS.filter((key) => pageLengths.value[key] !== opened[key])
      const format = Object.fromEntries(changed.map((key) => [key, read.value[key]])) as SectionPatch
      if (changed.length) editor.formatSection(format)
      pageLengthsOpen.value = false
      editor.focusDocument()
    },
  }
}
