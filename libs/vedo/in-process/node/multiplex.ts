export const multiplex = (maxStreams = 4) => ({
  enabled: true,
  protocol: 'h2mux',
  max_connections: 2,
  min_streams: 1,
  max_streams: maxStreams,
  padding: true,
});
