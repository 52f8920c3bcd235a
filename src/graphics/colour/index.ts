export {
  changeColor,
  type Channels,
  COLOR_NAMES,
  type ColorElement,
  colorChangeAmount,
  colorElementOf,
  cssOfChannels,
  drawingColorOf,
  hexOfChannels,
  isDrawingColor,
  opaque,
  presetColor,
} from './drawing-color'
export { isDithered } from './dither'
