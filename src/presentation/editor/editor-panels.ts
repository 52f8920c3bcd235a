/*
 * Holds which dialog is open in one shared ref, so that two can't be open together. Closing
 * empties it before the callback runs.
 */
import { type Ref, ref } from 'vue'

/** Dialogs over the editor, one at a time. */
export type PanelId = 'chart' | 'smartArtText' | 'link' | 'footer' | 'equation' | 'showSetup' | 'altText' | 'properties'

export interface EditorDialogs {
  readonly open: Ref<PanelId | undefined>
  close(): void
}

export function useEditorPanels(giveBackKeyboard: () => void): EditorDialogs {
  const open = ref<PanelId>()
  return {
    open,
    close() {
      open.value = undefined
      giveBackKeyboard()
    },
  }
}
