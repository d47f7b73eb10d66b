// Wine's time zone is that of TZ, which Windows doesn't set.
delete process.env.TZ;
delete process.env.NODE_OPTIONS;
