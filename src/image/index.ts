export { createImageArtifactPlugin, IMAGE_ARTIFACT_PLUGIN, IMAGE_FORMAT_MANIFEST } from './artifact-plugin'
export { IMAGE_FORMAT_CONTRIBUTION } from './contribution'
export { shownPicture } from './import'
export { MOBILE_IMAGE_CONTRIBUTION } from './phone/contribution'
