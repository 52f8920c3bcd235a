export { svgSource } from './svg-source'
export { uprightPicture } from './upright-picture'
