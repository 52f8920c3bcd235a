export * from './chapter'
export * from './inline-control'
export * from './table-grid'
export { CONTENTS_LOOKS, contentsLookOf, withContentsLook } from './contents-look'
