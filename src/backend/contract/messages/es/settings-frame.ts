/*
 * Supplies the Spanish wording around the settings pages: group headings, the question about
 * unsaved changes, number errors and search. Both imports are type-only, so the English texts
 * shape the check and add nothing at run time.
 */
import type { TranslationOf } from '../catalog.ts'
import type { settingsFrame as english } from '../en/settings-frame.ts'

/**
 * The range messages take {min} and {max}: with 1 and 10, wholeRange reads «Escribe un número
 * entero del 1 al 10.» The incomplete text is a lowercase fragment without a full stop, unlike the
 * sentences around it.
 */
export const settingsFrame: TranslationOf<typeof english> = {
  'settings.close': 'Cerrar los ajustes',
  'settings.group.account': 'Cuenta',
  'settings.group.work': 'Trabajo',
  'settings.group.app': 'Orvane',
  'settings.group.remote': 'Otros equipos',
  'settings.group.about': 'Acerca de',
  'settings.location.host': 'En {host}',
  'settings.readAgain': 'Reintentar',
  'settings.unsaved.title': '¿Guardar los cambios?',
  'settings.unsaved.description': 'Has cambiado algo aquí. Se pierde si sales sin guardar.',
  'settings.unsaved.discard': 'Descartar los cambios',
  'settings.unsaved.stay': 'Seguir editando',
  'settings.unsaved.save': 'Guardar',
  'settings.unsaved.incomplete': 'falta algo o no es válido',
  'settings.number.oneOf': 'Escribe uno de estos números: {values}.',
  'settings.number.range': 'Escribe un número del {min} al {max}.',
  'settings.number.wholeRange': 'Escribe un número entero del {min} al {max}.',
  'settings.search.label': 'Buscar en los ajustes',
  'settings.search.clear': 'Borrar la búsqueda',
  'settings.search.results': 'Ajustes encontrados',
  'settings.search.nothing': 'Ningún ajuste coincide con «{query}».',
  'settings.link.notShown': 'Ese ajuste no se muestra ahora. Este es el lugar más cercano.',
}
