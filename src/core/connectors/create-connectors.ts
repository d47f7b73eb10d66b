const notReady = (): never => {
  throw new Error('连接器服务未就绪');
};

export function createConnectors() {
  return {
    handlers: {
      connectors: {
        definitions: () => [],
        list: () => [],
        install: notReady,
        login: notReady,
        unbind: notReady,
        setEnabled: notReady,
        cancel: notReady,
        loadDirectory: notReady,
      },
    },
  };
}
