export { cropForRatio, maxImagePixels, renderImage, type RenderImageOptions } from './render'
