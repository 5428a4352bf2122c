import type { TranslationOf } from '../catalog.ts'
import type { layout as english } from '../en/layout.ts'

export const layout: TranslationOf<typeof english> = {
  'layout.crash.detail': 'Tus agentes y tu trabajo no se ven afectados.',
  'layout.crash.retry': 'Reintentar',
  'layout.crash.title': 'Esta página ha tenido un fallo',
  'layout.sash.resize': 'Cambiar el tamaño de los paneles',
  'layout.sash.resizeBetween': 'Cambiar el tamaño de {first} y {second}',
  'layout.sash.value': '{size} píxeles',
}
