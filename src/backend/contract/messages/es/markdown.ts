/*
 * Provides the Spanish texts for controls inside rendered Markdown: running code blocks,
 * footnotes, heading links and images.
 */
import type { TranslationOf } from '../catalog.ts'
import type { markdown as english } from '../en/markdown.ts'

/**
 * Failing to start a command and failing to stop one have separate messages. The image label names
 * {host}, so the user sees where the picture comes from before showing it.
 */
export const markdown: TranslationOf<typeof english> = {
  'markdown.codeBlock.run': 'Ejecutar en la carpeta de la sesión',
  'markdown.codeBlock.runFailed': 'No se puede ejecutar el comando',
  'markdown.codeBlock.running': 'En ejecución…',
  'markdown.codeBlock.stop': 'Detener el comando',
  'markdown.codeBlock.stopFailed': 'No se puede detener el comando',
  'markdown.codeBlock.stopped': 'Detenido',
  'markdown.footnoteBack': 'Volver a la mención {number}',
  'markdown.footnotes': 'Notas al pie',
  'markdown.heading.copyLink': 'Copiar enlace a esta sección',
  'markdown.image.show': 'Mostrar imagen de {host}',
}
