/** How large the panels around the slide may be, in pixels, and how large they are at first. */
export const RAIL_WIDTH = { min: 132, max: 320, usual: 168 }
export const PANEL_WIDTH = { min: 260, max: 560, usual: 304 }
export const NOTES_HEIGHT = { min: 72, max: 420, usual: 156 }
/** The slide keeps at least this much between them. */
export const STAGE_ROOM = { width: 360, height: 160 }
