import type { TranslationOf } from '../catalog.ts'
import type { appMenu as english } from '../en/app-menu.ts'

export const appMenu: TranslationOf<typeof english> = {
  'appMenu.file': 'Archivo',
  'appMenu.edit': 'Edición',
  'appMenu.view': 'Ver',
  'appMenu.window': 'Ventana',
  'appMenu.help': 'Ayuda',
  'appMenu.macApp.about': 'Acerca de {appName}',
  'appMenu.macApp.hide': 'Ocultar {appName}',
  'appMenu.macApp.quit': 'Salir de {appName}',
  'appMenu.macApp.hideOthers': 'Ocultar otros',
  'appMenu.macApp.showAll': 'Mostrar todo',
  'appMenu.file.newWindow': 'Nueva ventana',
  'appMenu.file.settings': 'Ajustes…',
  'appMenu.file.quitAndEndSessions': 'Salir y terminar las sesiones',
  'appMenu.view.reload': 'Recargar',
  'appMenu.view.forceReload': 'Forzar la recarga',
  'appMenu.view.actualSize': 'Tamaño real',
  'appMenu.view.zoomIn': 'Acercar',
  'appMenu.view.zoomOut': 'Alejar',
  'appMenu.view.toggleFullScreen': 'Alternar pantalla completa',
  'appMenu.view.commandPalette': 'Paleta de comandos…',
  'appMenu.help.checkForUpdates': 'Buscar actualizaciones…',
  'appMenu.help.checkingForUpdates': 'Buscando actualizaciones…',
  'appMenu.help.downloadingUpdate': 'Descargando la actualización…',
  'appMenu.help.restartToUpdate': 'Reiniciar para actualizar',
}
