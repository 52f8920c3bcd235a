/*
 * Gives the view state that an editor starts with; each call makes new refs, so two callers share
 * nothing.
 */
import { ref } from 'vue'
import type { ViewOptions } from '../editor-context'

export const createViewOptions = (): ViewOptions => ({
  mode: ref('normal'),
  showRulers: ref(true),
  showGrid: ref(false),
  showGuides: ref(true),
  showConnectionPoints: ref(true),
  showPageBreaks: ref(false),
  snapAndGlue: ref(true),
  autoConnect: ref(true),
  autoSizePage: ref(true),
})
