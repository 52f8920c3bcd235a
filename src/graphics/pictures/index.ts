export { withoutInkProfile } from './ink-profile'
export { keepPhotoNotes, photoTurn } from './photo-notes'
export { encodePng } from './png'
export { isHeic, pictureTypeOf, type PictureType } from './type'
