export {
  changeColor,
  type Channels,
  COLOR_NAMES,
  type ColorElement,
  colorChangeAmount,
  cssOfChannels,
  drawingColorOf,
  hexOfChannels,
  hslOf,
  isDrawingColor,
  opaque,
  presetColor,
} from './drawing-color'
export { isDithered } from './dither'
export { NEW_THEME_COLORS } from './new-theme'
export { keepWantedFill, wantedFillOf } from './wanted-fill'
