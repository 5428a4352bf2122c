import type { TranslationOf } from '../catalog.ts'
import type { about as english } from '../en/about.ts'

export const about: TranslationOf<typeof english> = {
  'about.copied': 'Copiado',
  'about.copy': 'Copiar detalles',
  'about.docs': 'Documentación',
  'about.feedback': 'Enviar comentarios',
  'about.releaseNotes': 'Notas de la versión',
  'about.title': 'Acerca de Orvane',
  'about.notice': '© {year} los autores de Orvane',
}
