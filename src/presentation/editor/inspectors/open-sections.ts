import { reactive } from 'vue'

/** Parts of the format pane that stay closed from one selection, and one presentation, to the next. */
export const closedSections = reactive(new Set(['link', 'locks']))
