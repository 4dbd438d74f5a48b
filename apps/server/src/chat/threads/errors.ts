import { AppError } from '#core/errors.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'

/** The thread is taken by a turn, by a message being appended or by its deletion. Nothing was changed. */
export class ThreadBusyError extends AppError {
  constructor() {
    super(zhCN.threads.running, 409, 'THREAD')
  }
}

/** There is no such thread, or it is somebody else's. */
export class ThreadNotFoundError extends AppError {
  constructor() {
    super(zhCN.threads.notFound, 404, 'THREAD')
  }
}
