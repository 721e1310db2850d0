import { main } from './ask-main.ts'
import { showFiles } from './files.ts'
import { showMessage } from './message.ts'

document.title = main.title
if (main.task.kind === 'message') showMessage(main.task)
else showFiles(main.task)
