/*
 * Mounts the host's page straight on the body of the document.
 */
import { createApp } from 'vue'
import HostPage from './HostPage.vue'

createApp(HostPage).mount(document.body)
