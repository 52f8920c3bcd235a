/** The light on rounded edges, from above. */
export const EDGE_LIGHT: readonly (readonly [number, string])[] = [
  [0, 'rgb(255 255 255 / 55%)'],
  [0.45, 'rgb(255 255 255 / 12%)'],
  [0.55, 'rgb(0 0 0 / 4%)'],
  [1, 'rgb(0 0 0 / 32%)'],
]
