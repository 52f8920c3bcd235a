/*
 * Offers effects for letters in two ways: ready samples in a menu, and a dialog with a draft of
 * its own. Menu items are made from `GROUPS`, and a chosen id leads back to the same sample there.
 * A sample goes to the text at once, while the dialog copies the current effects into the draft
 * and writes them only on saving. Both end in `applyTextFormat`.
 */
import type { TextIn } from '@/ui/base'
import { computed, ref, shallowRef, type ComputedRef, type Ref, type ShallowRef } from 'vue'
import type { MenuItem } from '@/ui/menu'
import type { EffectColor, TextEffects } from '@/word/model'
import { textEffectStyle } from '@/word/render'
import { isEqual } from '@/schema'
import type { DocxEditorController } from '../editor-context'

export type EffectPart = keyof TextEffects

/** Outlines, shadows, glows and reflections of letters. */
export interface DocxTextEffects {
  readonly textEffectItems: ComputedRef<readonly MenuItem[]>
  /** A sample of the menu, "clear" or "options". */
  selectTextEffect(id: string): void
  readonly textEffectsOpen: Ref<boolean>
  readonly textEffectsDraft: ShallowRef<TextEffects>
  saveTextEffects(): void
}

/**
 * Leaves `opacity` out when none is given rather than storing undefined, so that a sample holds
 * only what it sets when it is compared with the text's effects.
 */
const accent = (number: number, opacity?: number): EffectColor => ({
  theme: `accent${number}`,
  ...(opacity !== undefined && { opacity }),
})
const BLACK = '000000'

/** What a part starts with when the dialog switches it on. */
export const DEFAULT_EFFECTS: Required<TextEffects> = {
  fill: { color: accent(1) },
  outline: { widthPt: 0.75, color: accent(1) },
  glow: { radiusPt: 5, color: accent(1, 0.6) },
  shadow: { blurPt: 4, distancePt: 3, angleDeg: 45, color: { value: BLACK, opacity: 0.4 } },
  reflection: { blurPt: 0.5, endPercent: 50 },
}

const ACCENTS = [1, 2, 3, 4, 5, 6]
/**
 * Takes blur and colour from the default shadow and varies only direction and distance, which is 3
 * points unless given.
 */
const shadow = (angleDeg: number, distancePt = 3): TextEffects => ({
  shadow: { ...DEFAULT_EFFECTS.shadow, angleDeg, distancePt },
})

interface EffectGroup {
  readonly id: TextIn<'docx.effects'>
  /**
   * Ends the key of the label and begins the ids of the samples, as in "glow:7". It must hold no
   * colon, since ids are split there.
   */
  readonly columns: number
  /**
   * Needs at least one entry, as the first is also the preview of the group. The order counts: the
   * position is part of the item's id, and one more than it is the number in the label.
   */
  readonly samples: readonly TextEffects[]
}

const GROUPS: readonly EffectGroup[] = [
  {
    id: 'styles',
    columns: 3,
    samples: [
      { fill: { color: accent(1) }, ...shadow(45, 1.5) },
      { fill: { color: accent(2) }, outline: { widthPt: 0.5, color: accent(2, 0.5) } },
      { fill: { color: { value: 'FFFFFF' } }, outline: { widthPt: 0.75, color: accent(1) } },
      { fill: { color: { value: 'FFFFFF' } }, outline: { widthPt: 0.75, color: accent(2) }, ...shadow(45, 2) },
      {
        fill: {
          gradient: {
            angle: 90,
            stops: [
              { positionPercent: 0, color: { ...accent(1), tint: 0.6 } },
              { positionPercent: 100, color: accent(1) },
            ],
          },
        },
      },
      { fill: { color: { value: '404040' } }, reflection: DEFAULT_EFFECTS.reflection },
    ],
  },
  {
    id: 'outline',
    columns: 6,
    samples: ACCENTS.map((number) => ({ outline: { widthPt: 0.75, color: accent(number) } })),
  },
  { id: 'shadow', columns: 3, samples: [225, 270, 315, 180, 45, 0, 135, 90].map((angle) => shadow(angle)) },
  {
    id: 'glow',
    columns: 6,
    samples: [5, 11].flatMap((radiusPt) =>
      ACCENTS.map((number) => ({ glow: { radiusPt, color: accent(number, 0.6) } })),
    ),
  },
  {
    id: 'reflection',
    columns: 3,
    samples: [35, 55, 90].map((endPercent) => ({ reflection: { ...DEFAULT_EFFECTS.reflection, endPercent } })),
  },
]

export function useDocxTextEffects(
  editor: Pick<DocxEditorController, 'tr' | 'selectionFormat' | 'applyTextFormat'>,
): DocxTextEffects {
  const textEffectsOpen = ref(false)
  const textEffectsDraft = shallowRef<TextEffects>({})
  // Without effects this is an empty object, so parts can be looked up and spread without a check.
  const current = () => (editor.selectionFormat.value.effects ?? {}) as TextEffects

  const sample = (effects: TextEffects): Pick<MenuItem, 'previewText' | 'previewStyle'> => ({
    previewText: 'A',
    previewStyle: { ...textEffectStyle(effects), fontSize: '22px', fontWeight: 600 },
  })
  // A sample is ticked when each part it sets equals that of the selection. Parts it doesn't set
  // are not compared, so an outline stays ticked when the text also has a glow, and several groups
  // can show a tick at once.
  return {
    textEffectItems: computed(() => [
      ...GROUPS.map(({ id, columns, samples }) => ({
        id,
        label: editor.tr(`docx.effects.${id}`),
        ...sample(samples[0]!),
        childColumns: columns,
        children: samples.map((effects, index) => ({
          id: `${id}:${index}`,
          label: `${editor.tr(`docx.effects.${id}`)} ${index + 1}`,
          previewOnly: true,
          checked: Object.entries(effects).every(([part, value]) => isEqual(current()[part as EffectPart], value)),
          ...sample(effects),
        })),
      })),
      { id: 'clear', icon: 'clear-formatting' as const, label: editor.tr('docx.effects.clear'), separatorBefore: true },
      { id: 'options', icon: 'effects' as const, label: editor.tr('docx.effects.options') },
    ]),
    selectTextEffect(id) {
      if (id === 'clear') return editor.applyTextFormat({ effects: {} })
      if (id === 'options') {
        // The draft starts from the selection anew at each opening, so what was left unsaved
        // before is gone. The ref is shallow: an edit shows only when the whole value is replaced.
        textEffectsDraft.value = current()
        textEffectsOpen.value = true
        return
      }
      const [group, index] = id.split(':')
      // "glow:7" finds the eighth glow: the first six have 5 points, so this is 11 points in the
      // second accent. An unknown group or index finds nothing, and nothing is applied.
      const effects = GROUPS.find((one) => one.id === group)?.samples[Number(index)]
      // A style replaces all effects. Other samples replace just their own part, so a new shadow
      // leaves an outline as it is.
      if (effects) editor.applyTextFormat({ effects: group === 'styles' ? effects : { ...current(), ...effects } })
    },
    textEffectsOpen,
    textEffectsDraft,
    saveTextEffects() {
      editor.applyTextFormat({ effects: textEffectsDraft.value })
      textEffectsOpen.value = false
    },
  }
}
