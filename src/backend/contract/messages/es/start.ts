/*
 * Carries the Spanish texts of the start screen, where a user picks an agent and folder, writes a
 * first message and adds an agent through a form.
 */
import type { TranslationOf } from '../catalog.ts'
import type { start as english } from '../en/start.ts'

/**
 * In agentForm.failed the full stop follows {name}, so {reason} has to be a sentence of its own:
 * «No se pudo guardar X. El disco está lleno.» The form texts also state the input format: one
 * argument per line, and one NOMBRE=valor pair per line, with rejected lines repeated through
 * {lines}.
 */
export const start: TranslationOf<typeof english> = {
  'start.addAgent': 'Añadir agente',
  'start.agent': 'Agente',
  'start.agentForm.args': 'Argumentos',
  'start.agentForm.argsHelp': 'Uno por línea',
  'start.agentForm.badEnvLines': 'Estas líneas no son NOMBRE=valor: {lines}',
  'start.agentForm.command': 'Comando',
  'start.agentForm.commandHelp': 'El nombre de un programa o su ruta completa',
  'start.agentForm.env': 'Entorno',
  'start.agentForm.envHelp': 'Un NOMBRE=valor por línea. Los valores se guardan cifrados.',
  'start.agentForm.failed': 'No se pudo guardar {name}. {reason}',
  'start.agentForm.help':
    'Sirve cualquier programa que hable el Agent Client Protocol por su entrada y salida estándar.',
  'start.agentForm.name': 'Nombre',
  'start.folder': 'Carpeta',
  'start.folderMissing': 'Elige la carpeta en la que debe trabajar el agente.',
  'start.gone': 'Quizá se eliminó o se archivó en otra ventana.',
  'start.new': 'Nueva',
  'start.noAgents': 'Orvane todavía no tiene ningún agente. Añade el que usas.',
  'start.noSessions': 'Tus sesiones aparecerán aquí.',
  'start.notInstalled': 'no encontrado',
  'start.prompt': 'Primer mensaje',
  'start.promptPlaceholder': 'Describe la tarea',
  'start.sessionMenu': 'Acciones de la sesión',
  'start.sessions': 'Sesiones',
  'start.signIn.body': 'Ejecuta {name} en un terminal e inicia sesión ahí. Tu mensaje se queda aquí mientras tanto.',
  'start.signIn.title': '{name} necesita que inicies sesión',
  'start.start': 'Iniciar',
  'start.stopAgent': 'Detener el agente',
}
