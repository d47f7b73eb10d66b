const notReady = (): never => {
  throw new Error('技能服务未就绪');
};

export function createSkills() {
  return {
    handlers: {
      skills: {
        installMarketSkill: notReady,
        pickLocal: notReady,
        installLocal: notReady,
        queryMarketPage: notReady,
        queryMarketColumn: notReady,
        getUpdateState: notReady,
        checkUpdatesNow: notReady,
        setAutoUpdate: notReady,
      },
      experts: {
        localAvatar: notReady,
        queryPage: notReady,
        queryTeamPage: notReady,
        queryColumn: notReady,
        queryTeamColumn: notReady,
        memberAvatars: notReady,
        memberRoster: notReady,
      },
      chips: { queryPage: notReady, queryColumn: notReady },
      dock: { setPluginEnabled: notReady },
    },
  };
}
