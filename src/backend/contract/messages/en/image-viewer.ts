/*
 * Texts for looking at images: zooming, and stepping from one to the next.
 */
import type { MessageCatalog } from '../catalog.ts'

/**
 * {index} is shown as given, so an index counted from zero would read “Go to image 0”.
 */
export const imageViewer = {
  'imageViewer.fallbackTitle': 'Image',
  'imageViewer.goToImage': 'Go to image {index}',
  'imageViewer.nextImage': 'Next image',
  'imageViewer.originalUnavailable': 'The original image is no longer available',
  'imageViewer.previousImage': 'Previous image',
  'imageViewer.resetZoom': 'Reset zoom',
  'imageViewer.zoomIn': 'Zoom in',
  'imageViewer.zoomOut': 'Zoom out',
} as const satisfies MessageCatalog
