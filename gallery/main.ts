/*
 * Sets colours and language on the root first, then mounts the page.
 */
import { createApp } from 'vue'
import { installInterfaceLetters } from '@/text/fonts/view'
import { followGallery } from './gallery-state'
import GalleryPage from './GalleryPage.vue'

followGallery()
createApp(GalleryPage).mount('#gallery')
void installInterfaceLetters()
