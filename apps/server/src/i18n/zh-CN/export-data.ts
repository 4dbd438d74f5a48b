/** Refusals of the data export. */
export const exportData = {
  notForSamples: '演示模式下谁都能登录，所以不能把数据导出到这台电脑上。',
  badPath: '导出位置要写完整路径，并以 .zip 结尾。',
  noFolder: '导出位置所在的文件夹不存在。',
  insideData: '不能导出到墨萤自己的数据文件夹里，请换一个位置。',
  exists: '这个位置已经有同名文件，请换个文件名。',
  diskFull: '磁盘快满了，导出已停下。请换一块磁盘，或先腾出空间再导出。',
  // Takes the limit in gigabytes, not bytes. A zip without the Zip64 extension can't count more
  // than 65535 entries.
  tooLarge: (gigabytes: number) =>
    `要导出的数据超过 ${gigabytes} GB（或超过 65535 个文件）。可以先清理数据文件夹里的 desktop-screens/（桌面截图）等大文件再导出。`,
}
