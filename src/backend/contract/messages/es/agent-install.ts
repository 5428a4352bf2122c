import type { TranslationOf } from '../catalog.ts'
import type { agentInstall as english } from '../en/agent-install.ts'

export const agentInstall: TranslationOf<typeof english> = {
  'agentInstall.add': 'Añadir tu propio agente',
  'agentInstall.add.args': 'Argumentos',
  'agentInstall.add.argsHelp': 'Uno por línea',
  'agentInstall.add.badEnvLines': 'Estas líneas no son NOMBRE=valor: {lines}',
  'agentInstall.add.command': 'Comando',
  'agentInstall.add.commandHelp': 'El nombre de un programa o su ruta completa',
  'agentInstall.add.confirm': 'Añadir agente',
  'agentInstall.add.env': 'Entorno',
  'agentInstall.add.envHelp': 'Un NOMBRE=valor por línea. Los valores se guardan cifrados.',
  'agentInstall.add.failed': 'No se pudo guardar {name}. {reason}',
  'agentInstall.add.help':
    'Sirve cualquier programa que hable el Agent Client Protocol por su entrada y salida estándar.',
  'agentInstall.add.name': 'Nombre',
  'agentInstall.action': 'Instalar',
  'agentInstall.actionFor': 'Instalar {name}',
  'agentInstall.check': 'Comprobar de nuevo',
  'agentInstall.copied': 'Copiado',
  'agentInstall.copy': 'Copiar el comando',
  'agentInstall.done': '{name} está instalado',
  'agentInstall.failed': 'La instalación ha fallado. Ejecuta el comando en un terminal para ver por qué.',
  'agentInstall.help': 'Orvane trabaja con ellos cuando sus programas están en este equipo.',
  'agentInstall.installing': 'Instalando {name}…',
  'agentInstall.manual': 'Instálalo como indica su fabricante y comprueba de nuevo.',
  'agentInstall.missing': '{name} no está instalado',
  'agentInstall.needsNode': 'Instala primero Node.js y después {name}.',
  'agentInstall.none': 'Todos los agentes que Orvane conoce están instalados.',
  'agentInstall.notInstalled': 'No instalado',
  'agentInstall.still': 'Sigue sin encontrarse.',
  'agentInstall.title': 'Instalar otro agente',
}
