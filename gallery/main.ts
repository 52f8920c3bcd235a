import { createApp } from 'vue'
import { followGallery } from './gallery-state'
import GalleryPage from './GalleryPage.vue'

followGallery()
createApp(GalleryPage).mount('#gallery')
