/*
 * Holds the Spanish labels of an image viewer: moving between images, zooming, and a notice for an
 * original that is gone.
 */
import type { TranslationOf } from '../catalog.ts'
import type { imageViewer as english } from '../en/image-viewer.ts'

/**
 * {index} is read out as is, so 3 gives "Ir a la imagen 3".
 */
export const imageViewer: TranslationOf<typeof english> = {
  'imageViewer.fallbackTitle': 'Imagen',
  'imageViewer.goToImage': 'Ir a la imagen {index}',
  'imageViewer.nextImage': 'Imagen siguiente',
  'imageViewer.originalUnavailable': 'La imagen original ya no está disponible',
  'imageViewer.previousImage': 'Imagen anterior',
  'imageViewer.resetZoom': 'Restablecer el zoom',
  'imageViewer.zoomIn': 'Acercar',
  'imageViewer.zoomOut': 'Alejar',
}
