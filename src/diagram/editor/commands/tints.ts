/** What shape styles make of a theme's colours: shares of white (above 0) or black (below 0). */
export const SOFT = 0.8
export const DARKER = -0.25
