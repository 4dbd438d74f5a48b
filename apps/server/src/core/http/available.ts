import { zhCN } from '#i18n/zh-CN/index.ts'
import { AppError } from '../errors.ts'

/** The service that a route stands over. A server that runs without it answers 503 with `notSetUp`. */
export function available<Service>(service: Service | undefined, notSetUp: string = zhCN.server.notSetUp): Service {
  if (service === undefined) throw new AppError(notSetUp, 503)
  return service
}
