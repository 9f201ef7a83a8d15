import { handOver, type MailServers, startMailServers } from "./mailServers";

let servers: MailServers | undefined;

export async function setup(): Promise<void> {
  servers = await startMailServers();
  handOver(servers);
}

export async function teardown(): Promise<void> {
  await servers?.stop();
}
