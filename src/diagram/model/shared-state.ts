/** Changes whenever the same actions could give another model. */
const KERNEL_TAG = 'vornhall-vsdx-2'

/** What wrote the state of a shared drawing. Others can't go on from it. */
export const VSDX_STATE_CODEC = `vsdx-live-base-v1:${KERNEL_TAG}:0.88.0:replay-2:vsdx-scope-v1`
