/** Why the server will not start with the keys it found. */
export const localKeys = {
  // An empty file gets this message too: it counts as too short.
  accessTooShort: (file: string) =>
    `数据目录里的 ${file} 文件是空的或太短（至少 24 个字符），可能是从备份恢复时损坏了。删除这个文件后重新启动，会生成新的 key。`,
  // Deleting this file has a price that deleting the access key file lacks: saved model keys and
  // Google connections must be entered again. Restoring the original is therefore offered first.
  encryptionInvalid: (file: string) =>
    `数据目录里的 ${file} 文件不是有效的加密密钥（应为 32 字节的 base64）。如果它是从备份恢复的，请换回原来的文件；删除后重新启动会生成新密钥，但之前保存的模型 key 和 Google 连接需要重新填写。`,
  accessVariableTooShort: (variable: string) =>
    `环境变量 ${variable} 太短（至少 24 个字符）。请换一个更长的值，或者去掉这个变量，改用数据目录里的 key。`,
  // Removing the variable puts the key in the data folder back in use, so this text must keep its
  // warning against deleting that file.
  encryptionVariableInvalid: (variable: string) =>
    `环境变量 ${variable} 不是有效的加密密钥（应为 32 字节的 base64）。请改正它，或者去掉这个变量，改用数据目录里的密钥。不要删除数据目录里的密钥文件，否则用它保存的内容就再也解不开了。`,
  sampleInLiveFolder: (folder: string) =>
    `数据目录 ${folder} 里有正式模式的数据，而演示模式下这台电脑的任何用户都能登录。请用 DATA_DIR 给演示模式另外指定一个目录。`,
  liveInSampleFolder: (folder: string, mark: string) =>
    `数据目录 ${folder} 里有演示模式的数据，这台电脑的其他用户可能在里面留下了会替你做事的东西。请用 DATA_DIR 给正式模式另外指定一个目录。确定只有你自己用过它，就删除 ${mark}，再重新启动。`,
}
