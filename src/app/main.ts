/*
 * Boots the workspace into the page's `#app` element, passing no options.
 */
import { startWorkspace } from './start'

startWorkspace('#app')
