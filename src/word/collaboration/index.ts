export { blockHoldOf, blocksOfScopes, scopesOfBlocks } from './block-scopes'
export { DocxCollaboration, type DocxCollaborationOptions } from './client'
