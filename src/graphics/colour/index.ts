export {
  changeColor,
  type Channels,
  COLOR_NAMES,
  type ColorElement,
  colorChangeAmount,
  cssOfChannels,
  drawingColorOf,
  hexOfChannels,
  isDrawingColor,
  opaque,
  presetColor,
} from './drawing-color'
export { isDithered } from './dither'
