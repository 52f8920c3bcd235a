/*
 * Joins a fixed name and the version number from package.json.
 */
import { version } from '../../../package.json'

export const versionText = `Vornhall ${version}`
