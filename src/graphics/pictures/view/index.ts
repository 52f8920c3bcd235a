export { svgSource } from './svg-source'
export { lendPhotoDecoder, uprightPicture } from './upright-picture'
