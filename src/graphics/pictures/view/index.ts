export { svgSource } from './svg-source'
export { lendPhotoDecoder, shownUpright, uprightPicture } from './upright-picture'
