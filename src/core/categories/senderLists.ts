import { isSameOrSubdomain } from "../../common/addresses";

/** Domains and service names that show what kind of automated mail a sender sends. Subdomains count too. */

const list = (text: string) => text.trim().split(/\s+/);

export const SOCIAL_DOMAINS = list(`
  500px.com behance.net bsky.app bumble.com deviantart.com discord.com discordapp.com dribbble.com
  facebook.com facebookmail.com flickr.com goodreads.com hinge.co instagram.com last.fm line.me linkedin.com
  mastodon.social medium.com meetup.com nextdoor.com ok.ru okcupid.com pinterest.com quora.com reddit.com
  redditmail.com snapchat.com soundcloud.com strava.com telegram.org threads.net tiktok.com tinder.com
  tumblr.com twitch.tv twitter.com vimeo.com vk.com wechat.com weibo.com whatsapp.com x.com xing.com youtube.com
`);

/** Email service providers: they send newsletters and other bulk mail for their customers. */
export const ESP_DOMAINS = list(`
  activecampaign.com activehosted.com amazonses.com aweber.com beehiiv.com braze.com brevo.com
  campaignmonitor.com ccsend.com cheetahmail.com cmail19.com cmail20.com constantcontact.com convertkit.com
  convertkit-mail.com createsend.com customer.io customeriomail.com drip.com eloqua.com emarsys.com emarsys.net
  exacttarget.com exct.net getresponse.com hubspot.com hubspotemail.net intercom-mail.com iterable.com
  klaviyo.com klaviyomail.com list-manage.com listrak.com mailchimp.com mailchimpapp.net mailerlite.com
  mailgun.net mailgun.org mailjet.com mandrillapp.com marketo.com mcdlv.net mcsv.net mktomail.com mlsend.com
  moosend.com mtasv.net omnisend.com pardot.com postmarkapp.com responsys.net rsgsv.net sailthru.com
  sendgrid.com sendgrid.net sendinblue.com sparkpost.com sparkpostmail.com substack.com
`);

export const UPDATES_DOMAINS = list(`
  github.com gitlab.com bitbucket.org atlassian.com atlassian.net trello.com linear.app sentry.io
  asana.com monday.com notion.so clickup.com basecamp.com slack.com
  zoom.us webex.com calendly.com doodle.com
  docusign.com docusign.net hellosign.com dropbox.com dropboxmail.com box.com wetransfer.com
  accounts.google.com accountprotection.microsoft.com id.apple.com
  paypal.com stripe.com wise.com revolut.com squareup.com xero.com intuit.com kasikornbank.com scb.co.th
  amazonaws.com digitalocean.com heroku.com vercel.com netlify.com cloudflare.com datadoghq.com pagerduty.com
  uber.com grab.com booking.com airbnb.com agoda.com
  fedex.com dhl.com ups.com thailandpost.co.th kerryexpress.com
  shopify.com zendesk.com freshdesk.com statuspage.io figma.com canva.com
`);

/** Found in the X-Mailer header of bulk mail. */
export const BULK_MAILERS = [
  "mailchimp",
  "sendgrid",
  "mailgun",
  "mailjet",
  "sendinblue",
  "brevo",
  "constant contact",
  "campaign monitor",
  "hubspot",
  "marketo",
  "salesforce",
  "exacttarget",
  "eloqua",
  "responsys",
  "klaviyo",
  "activecampaign",
  "getresponse",
  "phplist",
];

/** Found in the List-Unsubscribe header of marketing mail. */
export const BULK_UNSUBSCRIBE = [
  "list-manage.com",
  "sendgrid.net",
  "mailgun.org",
  "mandrillapp",
  "constantcontact",
  "createsend",
  "hubspot",
  "mktomail",
  "klaviyo",
  "activehosted",
  "mailjet",
  "exacttarget",
  "sendinblue",
];

/** Found in the List-Id header of mailing lists. */
export const LIST_HOSTS = ["googlegroups.com", "groups.io", "listserv", "lists."];

export function domainMatches(domain: string, domains: readonly string[]): boolean {
  const lower = domain.toLowerCase();
  return domains.some((entry) => isSameOrSubdomain(lower, entry));
}
