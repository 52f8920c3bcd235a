/** Names the format in which a shared presentation's state is kept. */
export const PPTX_STATE_CODEC = 'pptx-state-1'
