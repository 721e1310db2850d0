import { flatCommands } from '../core/flat-commands.ts'

export const { refuse, text, validator } = flatCommands({
  errorName: 'PlayerCommandContractError',
  codePrefix: 'PLAYER',
  notARecord: 'Команда плеера должна быть объектом.',
  missing: ' обязано.',
})
