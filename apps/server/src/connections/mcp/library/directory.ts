/** What can be offered before anything is installed. */
import { type CatalogId, connectionCatalog } from '../config/catalog.ts'
import type { ConnectionItem } from '../service/types.ts'
import { type InventoryRow, inventory, skillFolders } from './inventory.ts'

/** A row of the connector page: a service, an installed extension, or something that could be installed. */
export interface ConnectorItem extends Omit<ConnectionItem, 'configured'> {
  /** "service:<service id>", "extension:<extension id>", or the directory's own id. */
  id: string
  /** The service that the item acts on. */
  connectionId?: string
  extensionId?: string
  configured?: boolean
  installable?: true
  /** Whether it is in the user's library, connected or not. */
  installed: boolean
  installedAt?: string
  /** Where the item came from, in words for the user. */
  sourceLabel: string
  website?: string
  version?: string
  /** The user has edited the installed skill. */
  modified?: boolean
  subpath?: string
  remote?: boolean
}

/** The page's categories, in the order in which they are shown. */
export const connectorCategories = [
  '常用',
  '邮件和日历',
  '文档和笔记',
  '任务和项目',
  '沟通协作',
  '设计',
  '地图和出行',
  '开发',
] as const

const WEBSITES: Record<CatalogId, string> = {
  linear: 'https://linear.app',
  notion: 'https://notion.com',
  amap: 'https://lbs.amap.com',
  tencent_docs: 'https://docs.qq.com',
  didi: 'https://mcp.didichuxing.com',
  luckin: 'https://open.lkcoffee.com',
  mcdonalds: 'https://open.mcd.cn',
}

const UNUSED = { installed: false, state: 'available', tools: 0 } as const

export function connectorDirectory(): ConnectorItem[] {
  const services = connectionCatalog.map(({ id, url, ...service }) => ({
    ...service,
    ...UNUSED,
    id: serviceItemId(id),
    connectionId: id,
    source: service.helpUrl,
    sourceLabel: '官方目录',
    website: WEBSITES[id],
  }))
  const offered = (row: InventoryRow) =>
    ({ ...row, ...UNUSED, authentication: 'none', installable: row.source ? true : undefined }) as const
  return [
    ...services,
    ...inventory.map((row) => ({ ...offered(row), sourceLabel: '资料索引', website: officialWebsite(row.source) })),
    ...skillFolders.map((row) => ({ ...offered(row), sourceLabel: '技能仓库' })),
  ]
}

export function installableDirectory(): ConnectorItem[] {
  return connectorDirectory().filter(({ installable }) => installable)
}

export function serviceItemId(serviceId: string): string {
  return `service:${serviceId}`
}

/** The origin of a web address; `undefined` for anything else. */
export function officialWebsite(address: string | undefined): string | undefined {
  const url = URL.parse(address ?? '')
  return url && /^https?:$/.test(url.protocol) ? url.origin : undefined
}
