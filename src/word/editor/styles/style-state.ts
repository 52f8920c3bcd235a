import { ref, shallowRef, type Ref, type ShallowRef } from 'vue'
import type { WordStyle } from '@/word/model'

export type StyleFilter = 'recommended' | 'all' | 'in-use'

/** What the dialog for a style shows: numbers as they are typed. */
export interface StyleDraft {
  readonly name: string
  /** Empty for none. */
  readonly basedOn: string
  readonly nextStyleId: string
  readonly quick: boolean
  readonly fontFamily: string
  readonly fontSize: string
  readonly bold: boolean
  readonly italic: boolean
  readonly underline: boolean
  /** "#" and six digits. */
  readonly color: string
  readonly alignment: string
  readonly lineSpacing: string
}

/** What the styles pane and its dialog hold while the editor lives. */
export interface DocxStyleState {
  readonly styleSearchQuery: Ref<string>
  readonly styleFilter: Ref<StyleFilter>
  readonly showStylePreviews: Ref<boolean>
  /** Numbers and colours of the styles beside their paragraphs. */
  readonly showStyleGuides: Ref<boolean>
  /** Paragraphs chosen by their style: formats go to them instead of the selection. */
  readonly styleSelectionBlockIds: ShallowRef<readonly string[]>
  readonly styleDialogOpen: Ref<boolean>
  /** The style that is changed; nothing for a new one. */
  readonly styleDialogTarget: ShallowRef<WordStyle | undefined>
  readonly styleDraft: ShallowRef<StyleDraft>
}

export const createStyleState = (): DocxStyleState => ({
  styleSearchQuery: ref(''),
  styleFilter: ref<StyleFilter>('all'),
  showStylePreviews: ref(true),
  showStyleGuides: ref(false),
  styleSelectionBlockIds: shallowRef([]),
  styleDialogOpen: ref(false),
  styleDialogTarget: shallowRef(),
  styleDraft: shallowRef({
    name: '',
    basedOn: 'Normal',
    nextStyleId: 'Normal',
    quick: true,
    fontFamily: 'Aptos',
    fontSize: '11',
    bold: false,
    italic: false,
    underline: false,
    color: '#000000',
    alignment: 'left',
    lineSpacing: '1.15',
  }),
})
